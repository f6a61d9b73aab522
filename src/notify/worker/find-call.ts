// Incoming calls while no page is in use. Pages receive them directly, and one in the background may be ringing already.
import { hexToBytes } from '@noble/hashes/utils.js';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { dmReadKey } from '#src/core/names/room-keys.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isNotificationHandled } from '#src/core/store/push-state.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { isExpired } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { callNotificationTag, DM_CALL_KIND, INCOMING_CALL, RING_MS } from '#src/dm/calls/call-notification.ts';
import { openDm } from '#src/dm/inbox/opening/open-dm.ts';
import type { WorkerKnowledge } from '../push/policy/worker-vault.ts';
import { judgePushed } from './judge-pushed.ts';
import type { NotifyingRoom, Words } from './show-in-room.ts';
import type { NotificationData, NotifierScope } from './types.ts';
import { encryptedDmContent, wordPushed } from './word-pushed.ts';

interface FoundCall {
  readonly room: NotifyingRoom;
  readonly words: Words;
}

/** Whether the wrap declares that it contains a call to this account. */
export const isCallTo = (self: string, { kind, tags }: NostrEvent): boolean =>
  kind === GIFT_WRAP_KIND && tagValue(tags, 'k') === String(DM_CALL_KIND) && tagValue(tags, 'p') === self;

/** Undefined if the call doesn't notify. */
export async function findCall(
  wrap: NostrEvent,
  known: WorkerKnowledge,
  scope: NotifierScope,
): Promise<FoundCall | undefined> {
  const { notes, policy } = known;
  const { self, sk } = policy;
  const nowSecs = nowSeconds();
  const withText = ({ content }: Words): Words => ({
    content: { ...content, body: notes.incomingCall ?? translate(INCOMING_CALL) },
  });
  if (sk === undefined) {
    // Unlike calls that can be decrypted, it may come from a stranger.
    if (!policy.directMessages || policy.policy === 'off' || isExpired(wrap.tags, nowSecs)) return undefined;
    if (await hasJustNotified(scope)) return undefined;
    const room = { roomKey: '', tag: callNotificationTag(), url: '/dm', ms: nowSecs * 1000 };
    return { room, words: withText(encryptedDmContent()) };
  }

  const opened = openDm(wrap, { self, secretKey: hexToBytes(sk), nowSecs });
  if (!('row' in opened)) return undefined;
  const { author, content, createdAt, kind, peers, rumorId, tags } = opened.row;
  const callId = tagValue(tags, 'call');
  if (kind !== DM_CALL_KIND || content !== 'offer' || peers.length !== 1 || !isHex64(callId)) return undefined;
  // Relays and push services could repeat an old call in a wrap that expires later.
  if (nowSecs - createdAt > RING_MS / 1000) return undefined;
  // As in pages, members of a shared community are strangers: anyone can join one.
  if (!notes.chosenPeers?.includes(author)) return undefined;
  const roomKey = dmReadKey(author);
  const url = buildRoutePath({ kind: 'dm', peer: author });
  const candidate = {
    plane: 'dm',
    author,
    // The caller's clock may be ahead.
    createdAt: Math.min(createdAt, nowSecs),
    mention: true,
    kind,
    eventId: rumorId,
    roomKey,
    readKey: roomKey,
    path: url,
    peer: author,
  } as const;
  const verdict = judgePushed(candidate, known, undefined, nowSecs * 1000);
  if (verdict.type !== 'notify') return undefined;
  const words = withText(await wordPushed(candidate, verdict, known));
  const tag = callNotificationTag(callId);
  if (await isNotificationHandled(tag)) return undefined;
  // Otherwise, notifications of missed calls, and of those answered on other devices, would pile up.
  for (const shown of await getShownCalls(scope)) if (dataOf(shown).roomKey === roomKey) shown.close();
  return { room: { roomKey, tag, url, ms: candidate.createdAt * 1000 }, words };
}

/** Whether a page or the worker has just notified of a call. Strangers could otherwise alert the user without end. */
const hasJustNotified = async (scope: NotifierScope): Promise<boolean> =>
  (await getShownCalls(scope)).some((shown) => nowMs() - dataOf(shown).newestMs < RING_MS);

const getShownCalls = async ({ registration }: NotifierScope): Promise<Notification[]> =>
  (await registration.getNotifications()).filter(({ tag }) => tag.startsWith(callNotificationTag()));

const dataOf = ({ data }: Notification): NotificationData => data as NotificationData;
