import { deviceMs, steadyMs } from '../clock.ts';
import { getActivePubkey } from '../config/active-account.ts';
import type { Pubkey } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import { registerExitReset } from '../exit-resets.ts';
import { owedEventsPrefix } from '../names/kv-prefixes.ts';
import { OWED_EVENTS_LOCK } from '../names/locks.ts';
import { reasonOf } from '../reason-of.ts';
import { isRelayCoolingDown } from '../relay/relay-cooldown.ts';
import { getLocalDb } from '../store/local-db.ts';
import { isFinalRefusal } from './final-refusal.ts';
import { deletionCheckOf, isRelayInUse, newOwedKey, type OwedEvent, owedRelayPrefix } from './owed-events.ts';
import { ifTabLockIsFree } from './tab-locks.ts';

/** Per minute and relay. Some accept only ten, and what the user writes now comes first. */
const MOST_AT_ONCE = 5;
/** One refusal may be about that event only. */
const REFUSALS_TO_STOP = 2;
const FIRST_PAUSE_MS = 60_000;
const LONGEST_PAUSE_MS = 3_600_000;
/** For relays that limit the rate. */
const LONGEST_BUSY_MS = 600_000;

interface Pause {
  readonly ms: number;
  readonly untilMs: number;
}

/** Relays that accepted nothing the last time. */
const pauses = new Map<string, Pause>();

/** Sends each relay the oldest events that it lacks. Relays don't wait for each other. */
export const sendOwedEvents = (nostr: Pick<RelayPool, 'relay'>, timeoutMs: number, end: AbortSignal): Promise<void> =>
  ifTabLockIsFree(OWED_EVENTS_LOCK, async () => {
    registerExitReset('owed events', () => pauses.clear());
    const account = getActivePubkey();
    if (!account) return;
    const relays = await owedRelays(account);
    await Promise.all(relays.map((relay) => sendTo(nostr, account, relay, timeoutMs, end)));
  });

/** Skips from relay to relay, because one that is gone for good can lack thousands of events. */
async function owedRelays(account: Pubkey): Promise<readonly string[]> {
  const prefix = owedEventsPrefix(account);
  const relays: string[] = [];
  for (let start = prefix; ;) {
    const [next] = await getLocalDb().kv.list({ prefix, start }, { limit: 1 });
    if (!next) return relays;
    const { relay } = next.value as OwedEvent;
    relays.push(relay);
    start = `${owedRelayPrefix(account, relay).trimEnd()}!`; // Sorts after all keys of this relay.
  }
}

async function sendTo(
  nostr: Pick<RelayPool, 'relay'>,
  account: Pubkey,
  relay: string,
  timeoutMs: number,
  end: AbortSignal,
): Promise<void> {
  const { kv } = getLocalDb();
  const pause = pauses.get(relay);
  const isClosed = isRelayCoolingDown(relay) || (pause?.untilMs ?? 0) > steadyMs();
  const oldest = await kv.list({ prefix: owedRelayPrefix(account, relay) }, { limit: isClosed ? 1 : MOST_AT_ONCE });
  let isAccepting = false;
  const refusals: string[] = [];
  for (const { key, value } of oldest) {
    const owed = value as OwedEvent;
    const isOver = owed.expiresAt <= deviceMs();
    if (end.aborted || (isClosed && !isOver)) return;
    try {
      if (!isOver) await send(nostr, owed, timeoutMs);
      isAccepting = true;
    } catch (error) {
      // The account's data may have been erased meanwhile.
      if (end.aborted || getActivePubkey() !== account) return;
      if (!isFinalRefusal(error)) {
        await kv.set(newOwedKey(account, relay, owed.event.id), owed);
        refusals.push(reasonOf(error));
      }
    }
    await kv.delete(key);
    if (refusals.length === REFUSALS_TO_STOP) break;
  }
  if (isClosed) return;
  if (isAccepting || refusals.length === 0) return void pauses.delete(relay);
  const longestMs = refusals.some((reason) => /^rate-limited:/i.test(reason)) ? LONGEST_BUSY_MS : LONGEST_PAUSE_MS;
  const ms = Math.min(longestMs, pause ? 2 * pause.ms : FIRST_PAUSE_MS);
  pauses.set(relay, { ms, untilMs: steadyMs() + ms });
}

/** Resolves when the event needn't be sent again. */
async function send(nostr: Pick<RelayPool, 'relay'>, owed: OwedEvent, timeoutMs: number): Promise<void> {
  const { event, isForeign, message, relay } = owed;
  // The account may have left it. At the start of a page, not all relays are known yet.
  if (!isForeign && !isRelayInUse(relay)) throw new Error('The relay is not in use');
  if (message) {
    const wasDeleted = deletionCheckOf(message);
    if (!wasDeleted) throw new Error('It is not known yet whether the message was deleted');
    if (await wasDeleted(message)) return;
  }
  await nostr.relay(relay).event(event, { signal: AbortSignal.timeout(timeoutMs) });
}
