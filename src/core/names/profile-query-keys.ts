// The queries of a profile's own page. They stand apart, since the first messages need none of them.
export const nip85FollowersKey = (pubkey = '', provider = '') => ['nip85-followers', pubkey, provider] as const;
export const followingOfKey = (pubkey = '') => ['following-of', pubkey] as const;
/** Read again when the reader follows more or fewer people. */
export const sharedFollowersKey = (pubkey = '', followCount = 0) => ['shared-followers', pubkey, followCount] as const;
export const siteLinkKey = (pubkey = '') => ['nsite', pubkey] as const;
export const profileBadgesKey = (pubkey = '') => ['profile-badges', pubkey] as const;
export const profileThemeKey = (pubkey = '') => ['profile-theme', pubkey] as const;
export const sharedCommunityKey = (pubkey = '', communityId = '') =>
  ['shared-communities', pubkey, communityId] as const;
export const nip05ResolveKey = (address = '') => ['nip05-resolve', address] as const;
