// Keys of the query cache. Other modules invalidate by them, so each stands here once, as a typed builder.

/** An `AuthorProfile`. */
export const authorQueryKey = (pubkey: string) => ['author', pubkey] as const;
export const userStatusQueryKey = (type: string, pubkey = '') => ['user-status', type, pubkey] as const;

export const COMMUNITY_LISTS_KEY = ['tavrine', 'list'] as const;
/** The `CommunityListQueryData` of an account. */
export const communityListKey = (pubkey: string) => [...COMMUNITY_LISTS_KEY, pubkey] as const;
/** Names the changes to the community list; they run one after another. */
export const COMMUNITY_LIST_MUTATION_KEY = ['tavrine-list'] as const;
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
