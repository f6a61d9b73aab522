// Scopes that the store announces when their data has changed, and topics of the background sync.
import type { ChannelId, RelayUrl } from '../contracts/ids.ts';

/** A channel's rows changed. */
export const channelScope = (channelId: string) => `t2:${channelId}`;
const WITHDRAWN_PREFIX = 't2gone:';
/** An unsent message was discarded or replaced. */
export const withdrawnScope = (channelId: ChannelId, rumorId: string) => `${WITHDRAWN_PREFIX}${channelId}:${rumorId}`;
/** The two ids of such a scope; undefined for any other scope. */
export const readWithdrawnScope = (scope: string): readonly string[] | undefined =>
  scope.startsWith(WITHDRAWN_PREFIX) ? scope.slice(WITHDRAWN_PREFIX.length).split(':') : undefined;
/** Older history of a channel arrived. */
export const channelHistoryScope = (channelId: string) => `t2old:${channelId}`;
/** A channel's sync cursor moved. */
export const channelCursorScope = (channelId: string) => `t2cur:${channelId}`;
/** A message that may mention the account was stored in a community, or one may have been changed or removed. */
export const communityMentionsScope = (communityId: string) => `t2at:${communityId}`;
/** The control state of a community changed. */
export const communityControlScope = (communityId: string) => `t2ctl:${communityId}`;
/** The members of a community changed. */
export const communityGuestbookScope = (communityId: string) => `t2gb:${communityId}`;
/** Shared data of a community besides its channels changed: dialogs, definitions, the topics of messages. */
const communityAppDataScope = (communityId: string) => `t2app:${communityId}`;
/** The scope to announce for each kind of stream. */
export const PLANE_SCOPES = {
  control: communityControlScope,
  guestbook: communityGuestbookScope,
  appData: communityAppDataScope,
} as const;
/** A new root of a community was announced, at least partly. */
export const communityRekeyScope = (communityId: string) => `t2rekey:${communityId}`;
/** New keys of a community's private channels were announced. */
export const channelRekeysScope = (communityId: string) => `t2chrekey:${communityId}`;
/** Wraps of a stream that can't be opened yet were put aside. */
export const parkedScope = (streamPubkey: string) => `t2park:${streamPubkey}`;
/** A group on a relay has received something new. */
export const groupScope = (groupId: string) => `nip29:${groupId}`;
/** Something new in a git repository, named by its coordinate. */
export const gitScope = (coordinate: string) => `git:${coordinate}`;
/** A new issue or patch in a git repository. */
export const gitRootsScope = (coordinate: string) => `gitroot:${coordinate}`;
/** Any private conversation changed. */
export const DM_SCOPE = 'dm';
/** An old-style private message (NIP-04) was stored. */
export const LEGACY_DM_SCOPE = 'dm04';
/** One private conversation changed, named by its participants. */
export const dmThreadScope = (conversation: string) => `dm-thread:${conversation}`;
/** The live subscription's key for a community. */
export const wireKeyForCommunity = (communityId: string) => `t2:${communityId}`;
/** The live subscription's key for the groups of a relay. */
export const wireKeyForNip29Relay = (relay: RelayUrl) => `nip29:${relay}`;
export const INVITE_WRAP_SCOPE = 't2inv:wrap';

/** Each tab opens these wraps itself, so other tabs aren't notified. */
export const isTabLocalScope = (scope: string) => scope === INVITE_WRAP_SCOPE || scope.startsWith('t2park:');

/** Topics that keep an open channel up to date, and that read its history in the background. */
export const CHANNEL_SYNC_PREFIX = 't2:';
export const CHANNEL_HISTORY_PREFIX = 't2hist:';
export const channelSyncTopic = (channelId: string) => `${CHANNEL_SYNC_PREFIX}${channelId}`;
export const channelHistoryTopic = (channelId: string) => `${CHANNEL_HISTORY_PREFIX}${channelId}`;
/** Reads older history, one channel after the other. */
export const OLDER_HISTORY_TOPIC = 't2older';
/** The same without long pauses, when messages are missing or a screen waits for them. */
export const AWAITED_HISTORY_TOPIC = 't2awaited';

/** The topic that fetches the older private messages of an account. */
export const DM_HISTORY_PREFIX = 'dm17hist:';
export const dmHistoryTopic = (pubkey: string) => `${DM_HISTORY_PREFIX}${pubkey}`;
