// Queries the account's relays for new private messages. The live subscription brings most of them; the scan finds
// those that arrived while the device was offline or couldn't decrypt them. Wraps can be dated up to two days back, so
// that whole period is requested again from time to time.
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
import { queryDmWraps, DmPass, dmWrapFilter } from './dm-pass.ts';
import { mayDecryptQuietly } from './take-dms.ts';

interface ScanOptions {
  /** Covers the whole period in which new wraps can be dated, with a scan that starts after this call. */
  readonly full?: boolean;
  /** The user is viewing messages, and may be asked whether many of them may be decrypted. */
  readonly interactive?: boolean;
}

const SCAN_INTERVAL_MS = 30_000;
const FULL_SCAN_INTERVAL_MS = 900_000;
const RECENT_SECS = 600;
const FULL_SECS = GIFT_WRAP_JITTER_SECS + 3_600;

interface RunningScan {
  /** Resolves to whether relays were read and the messages stored. */
  readonly done: Promise<boolean>;
  /** Resolves when the first messages are stored, or when the scan ends without any. */
  readonly firstStored: Promise<void>;
}

interface ScanState {
  startedMs: number;
  running?: RunningScan | undefined;
  /** A full scan has become necessary since the last scan began. It starts without the usual delay. */
  isOwed: boolean;
  /** When each relay last had a full scan. */
  readonly fullScanMs: Map<RelayUrl, number>;
}

const states = new Map<Pubkey, ScanState>();

/**
 * Resolves to whether a scan ran and stored its messages. Only one scan runs at a time, and concurrent callers share
 * it.
 */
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

/** Call it when messages of any date may be missing: the next scan is a full one and isn't delayed. */
export function oweDmScan(pubkey: Pubkey): void {
  stateOf(pubkey).isOwed = true;
}

/** Resolves when the running scan has stored its first messages or has ended. */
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
  const pass = new DmPass(context, { interactive });
  const take = async (wraps: readonly NostrEvent[]) => {
    await pass.take(wraps);
    if (pass.opened > 0) noteStored();
  };
  // A relay that fails is queried again by the next scan, from the same date.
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
  // Only full scans count. A short scan says nothing about older dates, and the last full one may be hours ago because
  // devices sleep.
  const complete = answered.filter(({ isComplete, isFull }) => isComplete && isFull);
  for (const { relay } of complete) state.fullScanMs.set(relay, steadyMs());
  const answer = { relays: context.relays, askedMs: steadyStartMs, isStored: isIntact };
  await mergeDmCursor(context.self, answer, cursorAfter(complete, startSecs, startMs));
  return true;
}

interface RelayPlan {
  readonly relay: RelayUrl;
  /** The scan's start date. Undefined for a relay that was never queried, which then sends its newest wraps. */
  readonly since?: number;
  readonly isFull: boolean;
}

async function planRelays({ relays, self }: Dm17Context, state: ScanState): Promise<RelayPlan[]> {
  const [cursor, coverage] = await Promise.all([readDmCursor(self), getNativeDmCoverage()]);
  return relays.flatMap((relay): RelayPlan[] => {
    const marker = cursor.relayNewest?.[relay];
    const lastFullMs = cursor.relayFullScanAt?.[relay];
    const coveredMs = coverage.get(relay);
    // The phone's background service has collected everything since then and passed it on.
    if (marker && lastFullMs && coveredMs && coveredMs <= lastFullMs) return [];
    if (marker === undefined) return [{ relay, isFull: true }];
    const isDue = steadyMs() - (state.fullScanMs.get(relay) ?? -Infinity) >= FULL_SCAN_INTERVAL_MS;
    const isFull = isDue || coveredMs !== undefined;
    return [{ relay, isFull, since: Math.max(0, marker - (isFull ? FULL_SECS : RECENT_SECS)) }];
  });
}

function cursorAfter(scans: readonly RelayScan[], startSecs: number, startMs: number): DmSyncCursor {
  // If the clock was never compared with a relay's, it may be days ahead, and messages dated before that time would
  // never be requested.
  const earliest = isClockMeasured() ? startSecs - GIFT_WRAP_JITTER_SECS : 1;
  return {
    // Capped at the start of the scan, because a wrap dated in the future says nothing about when it arrived.
    relayNewest: Object.fromEntries(
      scans.map(({ newest, relay }) => [relay, Math.max(earliest, Math.min(newest, startSecs))]),
    ),
    relayFullScanAt: Object.fromEntries(scans.map(({ relay }) => [relay, startMs])),
    // The history walk continues from here.
    relayOldest: Object.fromEntries(scans.flatMap(({ oldest, relay }) => (oldest ? [[relay, oldest]] : []))),
  };
}

interface RelayScan extends RelayPlan {
  readonly isComplete: boolean;
  readonly newest: number;
  /** Only for a relay that was never queried before. */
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
  const firstPage = await queryDmWraps(context, url, bounds, { turn });
  const dates = firstPage.map(({ created_at }) => created_at);
  const newest = Math.max(0, ...dates);
  if (since === undefined) {
    take(firstPage);
    return { ...plan, isComplete: true, newest, ...(dates.length > 0 && { oldest: Math.min(...dates) }) };
  }
  const { stoppedAt } = await walkPlanePages({
    relay: context.nostr.relay(url),
    url,
    filter: { ...dmWrapFilter(context.self), ...bounds },
    firstPage,
    isExhaustive: firstPage.length >= PAGE_WRAPS,
    onPage: async (wraps) => {
      take(wraps);
      return true;
    },
  });
  // Wraps that a relay leaves out of a crowded second never arrive, so asking again would never end.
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
