// Asks the account's relays for new private messages. The live subscription brings most of them; what came while the
// device was away, or while nobody could open it, is found here. Wraps are dated up to two days back, so now and then
// all of that time is asked for again.
import { deviceMs, isClockMeasured, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { elapsedText, syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { getNativeDmCoverage } from '#src/core/native/notification-service.ts';
import { GIFT_WRAP_JITTER_SECS } from '#src/core/nostr/kinds.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { PAGE_WRAPS, walkPlanePages } from '#src/community/sync/control/planes/walk-plane-pages.ts';
import { markDmSynced } from '../store/synced-marks.ts';
import type { Dm17Context } from '../types.ts';
import { type DmSyncCursor, mergeDmCursor, readDmCursor } from './dm-cursor.ts';
import { askForLetters, LetterPass, lettersFor } from './letter-pass.ts';
import { mayDecryptQuietly } from './take-letters.ts';

interface ScanOptions {
  /** Asks for all of the time in which a new wrap can be dated, in a scan that begins after this call. */
  readonly full?: boolean;
  /** Somebody is looking: the person may be asked whether many messages may be decrypted. */
  readonly interactive?: boolean;
}

const SCAN_INTERVAL_MS = 30_000;
const FULL_SCAN_INTERVAL_MS = 900_000;
const RECENT_SECS = 600;
const FULL_SECS = GIFT_WRAP_JITTER_SECS + 3_600;

interface RunningScan {
  /** Resolves to whether something was read, and stored. */
  readonly done: Promise<boolean>;
  /** Resolves when the first messages are stored, or when there are none. */
  readonly firstStored: Promise<void>;
}

interface ScanState {
  startedMs: number;
  running?: RunningScan | undefined;
  /** Since the last scan began, a reason has come up for a full one, which need not wait. */
  isOwed: boolean;
  /** When each relay was last scanned in full. */
  readonly fullScanMs: Map<RelayUrl, number>;
}

const states = new Map<Pubkey, ScanState>();

/** Resolves to whether a scan has run and stored what came. One at a time; who comes meanwhile shares it. */
export async function scanDm17Inbox(context: Dm17Context, options: ScanOptions = {}): Promise<boolean> {
  const { full = false, interactive = false } = options;
  const state = stateOf(context.self);
  if (context.relays.length === 0) return false;
  const mayScan = interactive || mayDecryptQuietly(context);
  if (full || !mayScan) state.isOwed = true;
  if (!mayScan) return false;
  if (state.running) {
    const { isOwed } = state;
    const isComplete = await state.running.done;
    return isOwed ? scanDm17Inbox(context, { interactive }) : isComplete;
  }
  const isSoon = steadyMs() - state.startedMs < SCAN_INTERVAL_MS;
  return state.isOwed || !isSoon ? startScan(context, state, interactive).done : false;
}

/** Messages may be missing, whatever their dates: the next scan doesn't wait, and is a full one. */
export function oweDmScan(pubkey: Pubkey): void {
  stateOf(pubkey).isOwed = true;
}

/** Resolves when the scan that runs has stored its first messages, or has ended. */
export const dm17FirstPageStored = async (pubkey: Pubkey): Promise<void> => states.get(pubkey)?.running?.firstStored;

function startScan(context: Dm17Context, state: ScanState, interactive: boolean): RunningScan {
  state.startedMs = steadyMs();
  if (state.isOwed) state.fullScanMs.clear();
  state.isOwed = false;
  let noteStored = () => {};
  const firstStored = new Promise<void>((resolve) => {
    noteStored = resolve;
  });
  const done = runScan(context, state, interactive, noteStored)
    .catch((error: unknown) => {
      syncLog('dm', 'inbox scan failed', { error });
      return false;
    })
    .then((isComplete) => {
      state.running = undefined;
      noteStored();
      return isComplete;
    });
  state.running = { done, firstStored };
  return state.running;
}

async function runScan(
  context: Dm17Context,
  state: ScanState,
  interactive: boolean,
  noteStored: () => void,
): Promise<boolean> {
  await relayTimeSettled();
  const [startSecs, startMs, steadyStartMs] = [nowSeconds(), deviceMs(), steadyMs()];
  const plans = await planRelays(context, state);
  if (plans.length === 0) return true;
  const pass = new LetterPass(context, { interactive });
  const take = async (wraps: readonly NostrEvent[]) => {
    await pass.take(wraps);
    if (pass.opened > 0) noteStored();
  };
  // A relay that fails is asked again next time, from where it was read before.
  const scans = await Promise.all(
    plans.map((plan) => scanRelay(context, plan, interactive, (wraps) => void take(wraps)).catch(() => undefined)),
  );
  const answered = scans.filter((scan) => scan !== undefined);
  logScan(plans.length, answered.length);
  const isIntact = await pass.end();
  const count = `${pass.opened} of ${pass.opened + pass.unopened}`;
  syncLog('dm', `inbox scan: ${count} opened in ${elapsedText(steadyStartMs)}`);
  if (!isIntact) oweDmScan(context.self);
  if (!isIntact || answered.length === 0 || isSyncStopped()) return false;

  markDmSynced('nip17', context.self);
  // A short scan says nothing about older dates, and hours may have passed since the last full one: devices sleep.
  const complete = answered.filter(({ isComplete, isFull }) => isComplete && isFull);
  for (const { relay } of complete) state.fullScanMs.set(relay, steadyMs());
  await mergeDmCursor(context.self, cursorAfter(complete, startSecs, startMs), context.relays);
  return true;
}

interface RelayPlan {
  readonly relay: RelayUrl;
  /** From when on it is asked; nothing for one that was never asked, which then sends its newest. */
  readonly since?: number;
  readonly isFull: boolean;
}

async function planRelays({ relays, self }: Dm17Context, state: ScanState): Promise<RelayPlan[]> {
  const [cursor, coverage] = await Promise.all([readDmCursor(self), getNativeDmCoverage()]);
  return relays.flatMap((relay): RelayPlan[] => {
    const marker = cursor.relayNewest?.[relay];
    const lastFullMs = cursor.relayFullScanAt?.[relay];
    const coveredMs = coverage.get(relay);
    // The phone's own service has collected everything since, and handed it over.
    if (marker && lastFullMs && coveredMs && coveredMs <= lastFullMs) return [];
    if (marker === undefined) return [{ relay, isFull: true }];
    const isDue = steadyMs() - (state.fullScanMs.get(relay) ?? -Infinity) >= FULL_SCAN_INTERVAL_MS;
    const isFull = isDue || coveredMs !== undefined;
    return [{ relay, isFull, since: Math.max(0, marker - (isFull ? FULL_SECS : RECENT_SECS)) }];
  });
}

function cursorAfter(scans: readonly RelayScan[], startSecs: number, startMs: number): DmSyncCursor {
  // The device's own clock may be days ahead, and what comes until then would never be asked for.
  const earliest = isClockMeasured() ? startSecs - GIFT_WRAP_JITTER_SECS : 1;
  return {
    // A wrap that is dated in the future says nothing about when it came.
    relayNewest: Object.fromEntries(
      scans.map(({ newest, relay }) => [relay, Math.max(earliest, Math.min(newest, startSecs))]),
    ),
    relayFullScanAt: Object.fromEntries(scans.map(({ relay }) => [relay, startMs])),
    // The walk through the history goes on from there.
    relayOldest: Object.fromEntries(scans.flatMap(({ oldest, relay }) => (oldest ? [[relay, oldest]] : []))),
  };
}

interface RelayScan extends RelayPlan {
  readonly isComplete: boolean;
  readonly newest: number;
  /** Only of a relay that was never asked before. */
  readonly oldest?: number;
}

async function scanRelay(
  context: Dm17Context,
  plan: RelayPlan,
  isAwaited: boolean,
  take: (wraps: readonly NostrEvent[]) => void,
): Promise<RelayScan> {
  const { relay: url, since } = plan;
  const bounds = { ...(since !== undefined && { since }), limit: PAGE_WRAPS };
  const turn = isAwaited || since === undefined ? undefined : 'later';
  const firstPage = await askForLetters(context, url, bounds, { turn });
  const dates = firstPage.map(({ created_at }) => created_at);
  const newest = Math.max(0, ...dates);
  if (since === undefined) {
    take(firstPage);
    return { ...plan, isComplete: true, newest, ...(dates.length > 0 && { oldest: Math.min(...dates) }) };
  }
  const { stoppedAt } = await walkPlanePages({
    relay: context.nostr.relay(url),
    url,
    filter: { ...lettersFor(context.self), ...bounds },
    firstPage,
    isExhaustive: firstPage.length >= PAGE_WRAPS,
    onPage: async (wraps) => {
      take(wraps);
      return true;
    },
  });
  // What a relay leaves out of a crowded second it never gives, so asking again would only go on for ever.
  return { ...plan, isComplete: stoppedAt === undefined, newest };
}

function logScan(asked: number, answered: number): void {
  const failed = asked - answered;
  if (answered === 0) syncLog('dm', `inbox scan failed on all ${asked} relay(s)`);
  else if (failed > 0) {
    syncLog('dm', `inbox scan reached ${answered}/${asked} relay(s); ${failed} remain retryable`);
  }
}

function stateOf(pubkey: Pubkey): ScanState {
  registerExitReset('private inbox', () => states.clear());
  let state = states.get(pubkey);
  if (!state) states.set(pubkey, (state = { startedMs: -Infinity, isOwed: false, fullScanMs: new Map() }));
  return state;
}
