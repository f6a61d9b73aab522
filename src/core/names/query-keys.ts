// Keys of the query cache that a lower folder needs than the one that fetches the data. All others are defined beside
// the hook that owns them.

/** The entries of the account's published relay list, adopted when it arrived. */
export const ownRelayListKey = (pubkey: string) => ['own-relay-list', pubkey] as const;

/** The invite links created by an account. */
export const INVITE_LISTS_KEY = ['tavrine', 'invite-list'] as const;
export const COMMUNITY_LISTS_KEY = ['tavrine', 'list'] as const;
/** The `CommunityListQueryData` of an account. */
export const communityListKey = (pubkey: string) => [...COMMUNITY_LISTS_KEY, pubkey] as const;
/** A community's guestbook, as stored on the device. */
export const guestbookQueryKey = (communityId: string | null) => ['tavrine', 'guestbook', communityId] as const;

/** The themes that users have shared. */
export const DISCOVER_THEMES_KEY = ['discover', 'themes'] as const;

/** The account's own emoji. */
export const CUSTOM_EMOJIS_KEY = ['custom-emojis'] as const;
/** The account's quick reactions. */
export const quickReactionsKey = (pubkey = '') => ['quick-reactions', pubkey] as const;
export const GIF_FAVORITES_SYNC_KEY = ['favorite-gifs-sync'] as const;
export const DM_CONVERSATIONS_SYNC_KEY = ['dm-conversations-sync'] as const;
