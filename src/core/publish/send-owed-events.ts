import { deviceMs, steadyMs } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { createQueue } from '../create-queue.ts';
import { registerExitReset } from '../exit-resets.ts';
import { owedEventsPrefix } from '../names/kv-prefixes.ts';
import { owedEventsLock } from '../names/locks.ts';
import { isRelayCoolingDown } from '../relay/relay-cooldown.ts';
import { refusalKind } from '../relay/relay-rejection-text.ts';
import { getLocalDb } from '../store/local-db.ts';
import { deletionCheckOf } from './deletion-checks.ts';
import { isFinalRefusal } from './final-refusal.ts';
import { isRelayInUse, newOwedKey, type OwedEvent, owedRelayPrefix } from './owed-events.ts';
import { ifTabLockIsFree } from './tab-locks.ts';

/** Browsers limit the number of sockets, and many of the relays that only others use may be gone. */
const MOST_FOREIGN_RELAYS = 5;
/** Per minute and relay. Some accept only ten, and what the user writes now comes first. */
const MOST_AT_ONCE = 5;
/** After that many. Slightly less than the minute between two passes. */
const REST_MS = 50_000;
/** Some of the oldest may have to wait. */
const MOST_READ = 50;
/** One refusal may be about that event only. */
const REFUSALS_TO_STOP = 2;
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 3_600_000;
/** For relays that limit the rate. */
const LONGEST_BUSY_MS = 600_000;

type Pool = Pick<RelayPool, 'relay' | 'writeRelays'>;

interface Pause {
  /** 0 if the relay has accepted something. */
  readonly ms: number;
  readonly untilMs: number;
}

type Job = () => Promise<void>;

const pauses = new Map<string, Pause>();
/** By relay that is being served, what to do after that. */
const underway = new Map<string, Job | undefined>();
const inTurn = createQueue(MOST_FOREIGN_RELAYS);

/**
 * Sends each relay the oldest events that it lacks. Resolves when all have answered, but can be called again before
 * that: a silent relay holds up no others.
 */
export async function sendOwedEvents(nostr: Pool, timeoutMs: number, end: AbortSignal): Promise<void> {
  registerExitReset('owed events', () => {
    pauses.clear();
    underway.clear();
  });
  const account = getActivePubkey();
  if (!account) return;
  const serve = ({ isForeign, relay }: OwedEvent) =>
    oneAfterAnother(relay, () => {
      const send = () => ifTabLockIsFree(owedEventsLock(relay), () => sendTo(nostr, account, relay, timeoutMs, end));
      // At the start of a page, the communities' relays don't count as in use yet, but aren't foreign.
      return isForeign && !isRelayInUse(relay, nostr.writeRelays) ? inTurn(send) : send();
    });
  await Promise.all((await oldestOfEachRelay(account)).map(serve));
}

/** Of the jobs that come while another one is running, only the last one follows. */
async function oneAfterAnother(relay: string, job: Job): Promise<void> {
  const isBusy = underway.has(relay);
  underway.set(relay, job);
  if (isBusy) return;
  try {
    for (let next = underway.get(relay); next; next = underway.get(relay)) {
      underway.set(relay, undefined);
      await next();
    }
  } finally {
    underway.delete(relay);
  }
}

/** Skips from relay to relay, because one that is gone for good can lack thousands of events. */
async function oldestOfEachRelay(account: Pubkey): Promise<readonly OwedEvent[]> {
  const prefix = owedEventsPrefix(account);
  const oldest: OwedEvent[] = [];
  for (let start = prefix; ;) {
    const [next] = await getLocalDb().kv.list({ prefix, start }, { limit: 1 });
    if (!next) return oldest;
    const owed = next.value as OwedEvent;
    oldest.push(owed);
    start = `${owedRelayPrefix(account, owed.relay).trimEnd()}!`; // Sorts after all keys of this relay.
  }
}

async function sendTo(nostr: Pool, account: Pubkey, relay: string, timeoutMs: number, end: AbortSignal): Promise<void> {
  const { kv } = getLocalDb();
  const startMs = steadyMs();
  const pause = pauses.get(relay);
  const isClosed = isRelayCoolingDown(relay) || (pause?.untilMs ?? 0) > startMs;
  const isInUse = isRelayInUse(relay, nostr.writeRelays);
  const oldest = await kv.list({ prefix: owedRelayPrefix(account, relay) }, { limit: isClosed ? 1 : MOST_READ });
  const due = oldest
    .map(({ key, value }) => ({ key, owed: value as OwedEvent }))
    .filter(({ owed }) => isOver(owed) || (!isClosed && canBeSent(owed, isInUse)))
    .slice(0, MOST_AT_ONCE);
  let isAccepting = false;
  const refusals: unknown[] = [];
  for (const { key, owed } of due) {
    if (end.aborted) return;
    try {
      if (!isOver(owed)) await send(nostr, owed, timeoutMs);
      isAccepting = true;
    } catch (error) {
      // The account's data may have been erased meanwhile.
      if (end.aborted || getActivePubkey() !== account) return;
      if (!isFinalRefusal(error)) {
        refusals.push(error);
        // Unless a newer edition or a deletion has removed it meanwhile.
        if (await kv.get(key)) await kv.set(newOwedKey(account, relay, owed.event.id), owed);
      }
    }
    await kv.delete(key);
    if (refusals.length === REFUSALS_TO_STOP) break;
  }
  if (isClosed || due.length === 0) return;
  const longestMs = refusals.some((refusal) => refusalKind(refusal) === 'busy') ? LONGEST_BUSY_MS : LONGEST_PAUSE_MS;
  const isRefusing = !isAccepting && refusals.length > 0;
  const ms = isRefusing ? Math.min(longestMs, 2 * (pause?.ms ?? 0) || FIRST_PAUSE_MS) : 0;
  const restMs = due.length === MOST_AT_ONCE ? REST_MS : 0;
  pauses.set(relay, { ms, untilMs: startMs + Math.max(ms, restMs) });
}

const isOver = ({ expiresAt }: OwedEvent): boolean => expiresAt <= deviceMs();

/** The account may have left the relay, or deleted the message. At the start of a page, neither is known yet. */
const canBeSent = ({ isForeign, message }: OwedEvent, isInUse: boolean): boolean =>
  (isForeign || isInUse) && (!message || deletionCheckOf(message) !== undefined);

/** Resolves when the event needn't be sent again. */
async function send(nostr: Pool, { event, message, relay }: OwedEvent, timeoutMs: number): Promise<void> {
  if (message && (await deletionCheckOf(message)?.(message))) return;
  await nostr.relay(relay).event(event, { signal: AbortSignal.timeout(timeoutMs) });
}
