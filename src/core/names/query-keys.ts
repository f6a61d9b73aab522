// Keys of the query cache; those of private messages, of communities' upkeep and of what no first page needs have files
// of their own. Other modules invalidate by them, so each stands here once, as a typed builder.

/** The `AuthorProfile`s of everybody. */
export const AUTHORS_KEY = ['author'] as const;
/** An `AuthorProfile`. */
export const authorQueryKey = (pubkey: string) => [...AUTHORS_KEY, pubkey] as const;
/** The entries of the account's published list, taken up when it came to this device. */
export const ownRelayListKey = (pubkey: string) => ['own-relay-list', pubkey] as const;

/** The invite links that an account has made. */
export const INVITE_LISTS_KEY = ['tavrine', 'invite-list'] as const;

/** Whom an account blocks, as read from these relays. */
export const MUTE_LISTS_KEY = ['mute-list'] as const;
export const muteListKey = (pubkey = '', relays: readonly string[] = []) =>
  [...MUTE_LISTS_KEY, pubkey, relays.join(',')] as const;
/** Whom an account follows. */
export const followListKey = (pubkey = '') => ['follow-list', pubkey] as const;
/** The relay groups and servers of an account. */
export const GROUP_LISTS_KEY = ['nip29', 'user-groups'] as const;
export const groupListKey = (pubkey = '') => [...GROUP_LISTS_KEY, pubkey] as const;

export const COMMUNITY_LISTS_KEY = ['tavrine', 'list'] as const;
/** The `CommunityListQueryData` of an account. */
export const communityListKey = (pubkey: string) => [...COMMUNITY_LISTS_KEY, pubkey] as const;
/** The channels that are followed live. `communities` says which ones with which keys. */
export const WIRE_CHANNELS_QUERY_KEY = ['wire', 'tavrine-channels'] as const;
export const wireChannelsQueryKey = (communities: string, focusCount: number) =>
  [...WIRE_CHANNELS_QUERY_KEY, communities, focusCount] as const;

/** The opened control rumors of a community; with its roots, since each new one brings others. */
export const controlQueryKey = (communityId: string | null, rootEpochs?: string) =>
  rootEpochs === undefined
    ? (['tavrine', 'control', communityId] as const)
    : (['tavrine', 'control', communityId, rootEpochs] as const);
/** Which of them stand at the community's present control address. */
export const controlSnapshotQueryKey = (communityId: string | null, controlAddress: string) =>
  ['tavrine', 'control-snapshot', communityId, controlAddress] as const;
/** When a community was dissolved, in milliseconds, or null. */
export const dissolvedQueryKey = (communityId: string | null) => ['tavrine', 'dissolved', communityId] as const;
/** The `OpenedRumorRow`s of a channel, in the order of `mergeChannelRows`. */
export const channelQueryKey = (channelId: string | null) => ['tavrine', 'channel', channelId] as const;
/** Rumor ids of messages that this account is deleting. */
export const deletedMessagesKey = (channelId: string | null) => ['tavrine', 'msg-deleted', channelId] as const;
/** Stored messages that an address names, with those that go with them. */
export const channelFocusKey = (communityId: string | null, channelId: string | null, ids: readonly string[]) =>
  ['tavrine', 'channel-focus', communityId, channelId, ids.join()] as const;
/** When people were first seen in a channel. */
export const channelFirstSeenKey = (communityId: string | null, channelId: string | null) =>
  ['tavrine-channel-first-seen', communityId, channelId] as const;
/** What the device has of a community's guestbook. */
export const guestbookQueryKey = (communityId: string | null) => ['tavrine', 'guestbook', communityId] as const;
/** The same with what its relays have added, under one root. */
export const guestbookRumorsKey = (communityId: string | null, rootEpoch: string) =>
  [...guestbookQueryKey(communityId), rootEpoch] as const;

/** The newest that the device has of each channel. */
export const communityRumorsKey = (communityId: string | null, channelIds: string) =>
  ['tavrine-community-rumors', communityId, channelIds] as const;
