// Loads private messages from before this device was used, by reading each relay backwards to its end. The background
// does so slowly, and scrolling up in a conversation immediately; each continues where the other stopped.
import { deviceMs, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GIFT_WRAP_JITTER_SECS } from '#src/core/nostr/kinds.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isRelayCoolingDown } from '#src/core/relay/relay-cooldown.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import type { Dm17Context } from '../types.ts';
import { type DmSyncCursor, mergeDmCursor, readDmCursor } from './dm-cursor.ts';
import { queryDmWraps, DmPass } from './dm-pass.ts';
import { readOlderPage } from './read-older-page.ts';

interface WalkOptions {
  readonly interactive?: boolean;
  readonly signal?: AbortSignal;
}

export interface HistoryStep {
  /** Whether any relay may have older wraps. */
  readonly hasMore: boolean;
  readonly hasProgressed: boolean;
  /** Whether a relay didn't answer or something couldn't be decrypted. */
  readonly hasFailed: boolean;
  readonly opened: number;
  readonly unopened: number;
}

/** An external signer is asked for each wrap, so pages are smaller for it. */
const PAGE = { local: 500, asked: 50 };
const PAGES = { local: 6, asked: 2 };

const wrapsPerPage = ({ method }: Dm17Context) => (needsDecryptConsent(method) ? PAGE.asked : PAGE.local);
const pagesPerStep = ({ method }: Dm17Context) => (needsDecryptConsent(method) ? PAGES.asked : PAGES.local);

/** Whether any relay may have wraps that this device hasn't read. */
export async function hasOlderWraps({ relays, self }: Pick<Dm17Context, 'relays' | 'self'>): Promise<boolean> {
  return unreadRelays(relays, await readDmCursor(self)).length > 0;
}

const unreadRelays = (relays: readonly RelayUrl[], { relayExhaustedAt }: DmSyncCursor): RelayUrl[] =>
  relays.filter((relay) => !relayExhaustedAt?.[relay] && !isRelayCoolingDown(relay));

/** Reads a few pages from each relay. Steps of the same account run one after another. */
export const dm17HistoryWalk = (context: Dm17Context, options: WalkOptions = {}): Promise<HistoryStep> =>
  runSerialByKey(`dm-history:${context.self}`, () => walkStep(context, options));

async function walkStep(context: Dm17Context, options: WalkOptions): Promise<HistoryStep> {
  const { interactive, signal } = options;
  const { relays, self } = context;
  await relayTimeSettled();
  const [startSecs, askedMs] = [nowSeconds(), steadyMs()];
  const cursor = await readDmCursor(self);
  const pass = new DmPass(context, { interactive, isHistory: true, signal });
  const walks = await Promise.all(
    unreadRelays(relays, cursor).map((relay) => walkRelay(context, relay, cursor.relayOldest?.[relay], pass, options)),
  );
  const isIntact = await pass.end();
  const moved = walks.filter(({ hasMoved }) => hasMoved);
  const mayNote = isIntact && !signal?.aborted && !isSyncStopped();
  if (mayNote && moved.length > 0) {
    const fromTop = moved.filter(({ relay }) => cursor.relayOldest?.[relay] === undefined);
    const update: DmSyncCursor = {
      // Wraps that arrive after the start have later dates than this and are found by the scan.
      relayNewest: Object.fromEntries(fromTop.map(({ relay }) => [relay, startSecs - GIFT_WRAP_JITTER_SECS])),
      relayOldest: Object.fromEntries(moved.flatMap(({ relay, until }) => (until ? [[relay, until]] : []))),
      relayExhaustedAt: Object.fromEntries(moved.flatMap(({ relay, until }) => (until ? [] : [[relay, deviceMs()]]))),
    };
    await mergeDmCursor(self, { relays, askedMs, isStored: isIntact }, update);
  }
  return {
    hasMore: await hasOlderWraps(context),
    hasProgressed: mayNote && moved.length > 0,
    hasFailed: !isIntact || walks.some(({ hasFailed }) => hasFailed),
    opened: pass.opened,
    unopened: pass.unopened,
  };
}

interface RelayWalk {
  readonly relay: RelayUrl;
  /** Where the next step starts; undefined at the end. */
  readonly until?: number;
  readonly hasMoved: boolean;
  readonly hasFailed: boolean;
}

async function walkRelay(
  context: Dm17Context,
  relay: RelayUrl,
  from: number | undefined,
  pass: DmPass,
  { interactive, signal }: WalkOptions,
): Promise<RelayWalk> {
  const turn = interactive ? undefined : 'bulk';
  let until = from;
  let hasMoved = false;
  try {
    for (let page = 0; page < pagesPerStep(context) && !signal?.aborted; page++) {
      const ask = (bounds: NostrFilter) => queryDmWraps(context, relay, bounds, { signal, turn });
      const older = await readOlderPage(ask, until, wrapsPerPage(context));
      hasMoved = true;
      until = older.until;
      // Handles each page before requesting the next, so that at most one page per relay is pending.
      await pass.take(older.wraps);
      if (until === undefined) break;
    }
    return { relay, hasMoved, hasFailed: false, ...(until !== undefined && { until }) };
  } catch {
    return { relay, hasMoved, hasFailed: !signal?.aborted, ...(until !== undefined && { until }) };
  }
}
