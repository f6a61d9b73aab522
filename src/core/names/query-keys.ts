// Keys of the query cache that a folder needs which stands before the one that asks. All others stand beside the hook
// that owns them.

/** The entries of the account's published list, taken up when it came to this device. */
export const ownRelayListKey = (pubkey: string) => ['own-relay-list', pubkey] as const;

/** The invite links that an account has made. */
export const INVITE_LISTS_KEY = ['tavrine', 'invite-list'] as const;
export const COMMUNITY_LISTS_KEY = ['tavrine', 'list'] as const;
/** The `CommunityListQueryData` of an account. */
export const communityListKey = (pubkey: string) => [...COMMUNITY_LISTS_KEY, pubkey] as const;
/** What the device has of a community's guestbook. */
export const guestbookQueryKey = (communityId: string | null) => ['tavrine', 'guestbook', communityId] as const;

/** The themes that people have shared. */
export const DISCOVER_THEMES_KEY = ['discover', 'themes'] as const;

/** The emoji of an account's own. */
export const CUSTOM_EMOJIS_KEY = ['custom-emojis'] as const;
/** The reactions that an account wants at hand. */
export const quickReactionsKey = (pubkey = '') => ['quick-reactions', pubkey] as const;
export const GIF_FAVORITES_SYNC_KEY = ['favorite-gifs-sync'] as const;
export const DM_CONVERSATIONS_SYNC_KEY = ['dm-conversations-sync'] as const;
