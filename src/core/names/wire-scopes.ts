// Scopes that the store announces when their content has changed, and topics of the background sync.
import type { RelayUrl } from '../contracts/ids.ts';

/** A channel's rows changed. */
export const channelScope = (channelId: string) => `t2:${channelId}`;
const WITHDRAWN_PREFIX = 't2gone:';
/** A message that had not got out was discarded, or another one has taken its place. */
export const withdrawnScope = (channelId: string, rumorId: string) => `${WITHDRAWN_PREFIX}${channelId}:${rumorId}`;
/** The two ids of such a scope; nothing for any other. */
export const readWithdrawnScope = (scope: string): readonly string[] | undefined =>
  scope.startsWith(WITHDRAWN_PREFIX) ? scope.slice(WITHDRAWN_PREFIX.length).split(':') : undefined;
/** Older history of a channel arrived. */
export const channelHistoryScope = (channelId: string) => `t2old:${channelId}`;
/** A channel's sync cursor moved. */
export const channelCursorScope = (channelId: string) => `t2cur:${channelId}`;
/** The state of a community changed. */
export const communityControlScope = (communityId: string) => `t2ctl:${communityId}`;
/** Who belongs to a community changed. */
export const communityGuestbookScope = (communityId: string) => `t2gb:${communityId}`;
/** What members keep together beside the channels changed: dialogs, definitions, the topics of messages. */
const communityAppDataScope = (communityId: string) => `t2app:${communityId}`;
/** The scope of what was read. */
export const PLANE_SCOPES = {
  control: communityControlScope,
  guestbook: communityGuestbookScope,
  appData: communityAppDataScope,
} as const;
/** A new root of a community was announced, or a part of it. */
export const communityRekeyScope = (communityId: string) => `t2rekey:${communityId}`;
/** The same for new keys of its private channels. */
export const channelRekeysScope = (communityId: string) => `t2chrekey:${communityId}`;
/** Wraps of a stream that can't be opened yet were put aside. */
export const parkedScope = (streamPubkey: string) => `t2park:${streamPubkey}`;
/** A group on a relay has got something new. */
export const groupScope = (groupId: string) => `nip29:${groupId}`;
/** Something has happened in a git repository, named by its coordinate. */
export const gitScope = (coordinate: string) => `git:${coordinate}`;
/** It has got another issue or patch. */
export const gitRootsScope = (coordinate: string) => `gitroot:${coordinate}`;
/** Some private conversation has changed. */
export const DM_SCOPE = 'dm';
/** One of them has, named by its participants. */
export const dmThreadScope = (conversation: string) => `dm-thread:${conversation}`;
/** A community on the live subscription. */
export const wireKeyForCommunity = (communityId: string) => `t2:${communityId}`;
/** The groups of a relay on it. */
export const wireKeyForNip29Relay = (relay: RelayUrl) => `nip29:${relay}`;
export const INVITE_WRAP_SCOPE = 't2inv:wrap';

/** Each tab opens these wraps itself, so news of them stays in the tab. */
export const isTabLocalScope = (scope: string) => scope === INVITE_WRAP_SCOPE || scope.startsWith('t2park:');

/** Topics that bring a channel up to date while it is looked at, and walk its history in the background. */
export const CHANNEL_SYNC_PREFIX = 't2:';
export const CHANNEL_HISTORY_PREFIX = 't2hist:';
export const channelSyncTopic = (channelId: string) => `${CHANNEL_SYNC_PREFIX}${channelId}`;
export const channelHistoryTopic = (channelId: string) => `${CHANNEL_HISTORY_PREFIX}${channelId}`;
/** Reads on in the history of one channel after the other. */
export const OLDER_HISTORY_TOPIC = 't2older';
/** The same without long pauses, where messages are missing or somebody waits for them. */
export const AWAITED_HISTORY_TOPIC = 't2awaited';

/** The topic that fetches the older private messages of an account. */
export const DM_HISTORY_PREFIX = 'dm17hist:';
export const dmHistoryTopic = (pubkey: string) => `${DM_HISTORY_PREFIX}${pubkey}`;
