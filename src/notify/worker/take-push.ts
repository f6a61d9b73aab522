// From a push message to a notification, while no page is in use.
import { loadStoredBlocklist } from '#src/core/blocklist/blocklist.ts';
import { nowMs, setClockOffset, sleep } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { communityStoreTenant } from '#src/core/names/databases.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import {
  isNotificationHandled,
  isOwnEventId,
  noteNotificationHandled,
  pushStateGet,
} from '#src/core/store/push-state.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { createAppIntl } from '#src/i18n/app-intl.ts';
import { setAppIntl } from '#src/i18n/translate.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import type { NotifyVerdict } from '../presenter/judge-candidate.ts';
import type { PolicyStream } from '../push/policy/types.ts';
import { readWorkerPolicy, type WorkerKnowledge } from '../push/policy/worker-vault.ts';
import { WORKER_DISABLED } from '../push/sync/worker-switch.ts';
import { correctNotification } from '../text/room-lines.ts';
import { claimFrom, isTakenByPage } from './ask-page.ts';
import { findCall, isCallTo } from './find-call.ts';
import { ENCRYPTED_DM, findCandidates } from './find-candidates.ts';
import { judgePushed } from './judge-pushed.ts';
import { readPushed } from './read-pushed.ts';
import { type NotifyingRoom, showInRoom, type Words } from './show-in-room.ts';
import type { NotifierScope } from './types.ts';
import { encryptedDmContent, unreadableContent, wordPushed } from './word-pushed.ts';

/** Browsers stop a worker that takes much longer. */
const MAX_WAIT_MS = 15_000;
/** If the device's database doesn't open within this time, the message is shown anyway. */
const STORE_PATIENCE_MS = 1_000;

/**
 * A message that arrives within this time can't be a repeated one: no device notices earlier that relays have lost it.
 */
const ON_ITS_WAY_SECS = 30;

/** Ids of events being handled. Several relays may send the same event. */
const inHand = new Set<string>();

export async function takePush(text: string, scope: NotifierScope): Promise<void> {
  const known = await readKnowledge();
  if (!known) return;
  const pushed = readPushed(text);
  // Pushes without a readable event still announce a message, which was too long for them.
  if (!pushed) return show(scope, { roomKey: '', tag: '', url: '/', ms: nowMs() }, unreadableContent());
  const { event } = pushed;
  if (inHand.has(event.id)) return;
  inHand.add(event.id);
  try {
    if ((await isOwnEventId(event.id)) || (await isNotificationHandled(event.id))) return;
    // A page in use notifies itself, and rings without being told. Other pages leave notifying to the worker, and asking
    // them would take seconds.
    const inUse = (await scope.openPages()).find(({ focused }) => focused);
    const isTaken = inUse && (isCallTo(known.policy.self, event) || (await isTakenByPage(inUse, event)));
    if (!isTaken) await notify(known, pushed, scope);
    await noteNotificationHandled(event.id);
  } finally {
    inHand.delete(event.id);
  }
}

async function notify(
  known: WorkerKnowledge,
  pushed: NonNullable<ReturnType<typeof readPushed>>,
  scope: NotifierScope,
) {
  const { notes, policy } = known;
  const { event } = pushed;
  const stream = policy.tavrine.find(({ pk }) => pk === event.pubkey);
  setClockOffset(stream?.clockOffsetMs ?? notes.clockOffsetMs ?? 0);
  setAppIntl(createAppIntl(policy.locale ?? 'en', policy.messages));
  await Promise.race([loadStoredBlocklist(notes.blocklistAuthors), sleep(STORE_PATIENCE_MS)]);
  if (isCallTo(policy.self, event)) {
    const call = await findCall(event, known, scope);
    // No page is ringing: those in the background may be frozen.
    if (call) await show(scope, call.room, call.words, false);
    return;
  }
  const candidates = findCandidates(pushed, policy, stream, nowMs());
  if (candidates === ENCRYPTED_DM) {
    // The sender may be a stranger, and the user may have turned off notifications about those.
    if (!policy.directMessages || policy.policy === 'off') return;
    const room = { roomKey: '', tag: '', url: '/dm', ms: event.created_at * 1000 };
    if (await claimFrom(await scope.openPages(), event.id, '')) await show(scope, room, encryptedDmContent());
    return;
  }
  for (const candidate of candidates) {
    if (candidate.edited || candidate.deletes) {
      await correct(scope, candidate, known);
      continue;
    }
    const verdict = await judge(candidate, known, stream);
    if (!verdict || (await isSentAgain(event, candidate, stream))) continue;
    if (candidate.eventId) await noteNotificationHandled(candidate.eventId);
    if (!(await claimFrom(await scope.openPages(), event.id, verdict.roomKey))) continue;
    const words = await wordPushed(candidate, verdict, known);
    const room = {
      roomKey: verdict.roomKey,
      tag: verdict.tag,
      url: verdict.path || '/',
      ms: candidate.createdAt * 1000,
    };
    await show(scope, room, words);
  }
}

/**
 * Whether the device already has this message. Authors' devices send messages that relays have lost again, in a new
 * wrap.
 */
async function isSentAgain(
  { created_at }: NostrEvent,
  { createdAt, eventId }: NotifyCandidate,
  stream: PolicyStream | undefined,
): Promise<boolean> {
  // Wraps of private messages have random dates.
  if (!eventId || (stream && created_at - createdAt < ON_ITS_WAY_SECS)) return false;
  if (await isNotificationHandled(eventId)) return true;
  if (!stream) return false;
  const store = getLocalDb().tenant(communityStoreTenant(stream.communityId));
  const stored = store.query([{ ids: [eventId] }]).catch(() => []);
  return (await Promise.race([stored, sleep(STORE_PATIENCE_MS).then(() => [])])).length > 0;
}

/** Updates an edited or deleted message in its notification, without alerting again. */
async function correct(
  { registration }: NotifierScope,
  correction: NotifyCandidate,
  known: WorkerKnowledge,
): Promise<void> {
  const verdict = correction.deletes ? undefined : await judge(correction, known, undefined);
  const text = verdict && (await wordPushed(correction, verdict, known)).line?.text;
  await runSerialByKey(`notify ${correction.roomKey}`, async () => {
    for (const shown of await registration.getNotifications({ tag: correction.roomKey })) {
      await correctNotification(shown, correction, text, (...words) => registration.showNotification(...words));
    }
  });
}

/** If the author's clock is slightly fast, waits until the message's date. */
async function judge(
  candidate: NotifyCandidate,
  known: WorkerKnowledge,
  stream: PolicyStream | undefined,
): Promise<NotifyVerdict | undefined> {
  let verdict = judgePushed(candidate, known, stream, nowMs());
  if (verdict.type === 'later' && verdict.delayMs <= MAX_WAIT_MS) {
    await sleep(verdict.delayMs);
    verdict = judgePushed(candidate, known, stream, nowMs());
  }
  return verdict.type === 'notify' ? verdict : undefined;
}

async function show(
  scope: NotifierScope,
  room: NotifyingRoom,
  words: Words,
  pagesPlaySounds: boolean = true,
): Promise<void> {
  // An open page plays the user's sound itself.
  const silent = pagesPlaySounds && (await scope.openPages()).length > 0;
  // One at a time, because each notification continues the lines of the previous one.
  await runSerialByKey(`notify ${room.tag}`, async () => {
    // The user may just have logged out.
    if (!(await isSilenced())) await showInRoom(scope, room, words, silent);
  });
}

const isSilenced = async (): Promise<boolean> => (await pushStateGet(WORKER_DISABLED)) === true;

async function readKnowledge(): Promise<WorkerKnowledge | undefined> {
  return (await isSilenced()) ? undefined : readWorkerPolicy();
}
