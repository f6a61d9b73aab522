// Keys of the query cache for what members owe their communities: keys, invites, bans. No first page needs them.
import { INVITE_LISTS_KEY } from './query-keys.ts';

export const creatorInviteListKey = (pubkey = '') => [...INVITE_LISTS_KEY, pubkey] as const;
/** The invites that others have sent to an account. */
export const directInvitesKey = (pubkey = '') => ['tavrine', 'direct-invites', pubkey] as const;
/** Who has joined a community, as these relays know it. */
export const joinedMembersKey = (communityId: string, rootEpoch: number, relays: readonly string[]) =>
  ['tavrine', 'joined-members', communityId, rootEpoch, relays.join()] as const;
/** What others have handed over so that the account can write in these restricted channels. */
export const writerAccessKey = (communityId: string | null, rootEpoch: string, channelIds: string) =>
  ['tavrine', 'writer-access', communityId, rootEpoch, channelIds] as const;
/** The root epochs that the account's links of a community lead to, by their tokens. */
export const inviteEpochsKey = (communityId: string | null, tokens: readonly string[]) =>
  ['tavrine', 'invite-epochs', communityId, tokens.toSorted().join()] as const;
/** Whether a community has got a new root. */
export const rootRekeyKey = (communityId: string | null, rootEpoch: string) =>
  ['tavrine', 'rekey', communityId, rootEpoch] as const;
/** Whether its private channels have got new keys; `channels` says which keys are held. */
export const channelRekeyKey = (communityId: string | null, channels: string) =>
  ['tavrine', 'chrekey', communityId, channels] as const;
/** Whether an account has to look after the keys of a community. */
export const dutiesOwedKey = (communityId: string, pubkey: string) =>
  ['tavrine', 'duties-owed', communityId, pubkey] as const;
/** What members have handed out for these private channels, and of their past. */
export const channelAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'channel-access', communityId, rootEpoch, channels.join()] as const;
export const historyAccessKey = (communityId: string, rootEpoch: string, channels: readonly string[]) =>
  ['tavrine', 'history-access', communityId, rootEpoch, channels.join()] as const;
/** While a community is being founded anew. */
export const refoundMutationKey = (communityId: string | null) => ['tavrine-refound', communityId] as const;
export const rescueMutationKey = (communityId: string | null) => ['tavrine-rescue', communityId] as const;
/** While members of a community are being banned. */
export const banMutationKey = (communityId: string | null) => ['tavrine-ban', communityId] as const;
/** What members have dated later than now. */
export const messagesAheadKey = (communityId: string | null, channelIds: string) =>
  ['tavrine', 'messages-ahead', communityId, channelIds] as const;
