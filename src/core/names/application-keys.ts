// Keys of stored and queried values about joining by application. No first page needs them.

/** The applications that an account has sent from this device. */
export const sentApplicationsKey = (pubkey: string): string => `ostrel:apply-sent:${pubkey}`;

/** Begins the key of every query below. */
export const APPLY_QUERIES_KEY = ['ostrel-apply'] as const;
/** The form of this deployment's community. */
export const applyFormQueryKey = (form = '') => [...APPLY_QUERIES_KEY, 'descriptor', form] as const;
/** The same for who is not signed in. */
export const publicApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'public-descriptor', form] as const;
/** The form of a community whose staff the account belongs to. */
export const ownApplyFormKey = (form = '') => [...APPLY_QUERIES_KEY, 'own-descriptor', form] as const;
/** Where the account's own application stands. */
export const myApplicationKey = (pubkey = '', form = '', relays: readonly string[] = []) =>
  [...APPLY_QUERIES_KEY, 'mine', pubkey, form, relays.join(',')] as const;
/** What staff have to judge. */
export const APPLICATION_QUEUES_KEY = [...APPLY_QUERIES_KEY, 'queue'] as const;
export const applicationQueueKey = (form = '', pow = 0) => [...APPLICATION_QUEUES_KEY, form, pow] as const;
/** How many of these members follow an applicant. */
export const applicantFollowsKey = (applicant: string, memberCount: number) =>
  [...APPLY_QUERIES_KEY, 'follows', applicant, memberCount] as const;
/** The invite that follows an approval. */
export const approvalInviteKey = (communityId: string, applicationId: string) =>
  [...APPLY_QUERIES_KEY, 'invite', communityId, applicationId] as const;
