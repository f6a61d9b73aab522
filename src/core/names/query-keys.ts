// Keys of the query cache. Other modules invalidate by them, so each stands here once, as a typed builder.

/** An `AuthorProfile`. */
export const authorQueryKey = (pubkey: string) => ['author', pubkey] as const;
export const userStatusQueryKey = (type: string, pubkey = '') => ['user-status', type, pubkey] as const;

export const COMMUNITY_LISTS_KEY = ['tavrine', 'list'] as const;
/** The `CommunityListQueryData` of an account. */
export const communityListKey = (pubkey: string) => [...COMMUNITY_LISTS_KEY, pubkey] as const;
/** Names the changes to the community list; they run one after another. */
export const COMMUNITY_LIST_MUTATION_KEY = ['tavrine-list'] as const;
