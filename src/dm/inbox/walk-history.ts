// Private messages from before this device: each relay is read backwards until it has nothing older. The background does
// it at leisure, and whoever scrolls up in a conversation does it at once; both go on where the other has stopped.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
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
import { askForLetters, LetterPass } from './letter-pass.ts';
import { readOlderPage } from './read-older-page.ts';

interface WalkOptions {
  readonly interactive?: boolean;
  readonly signal?: AbortSignal;
}

export interface HistoryStep {
  /** Some relay may hold something older. */
  readonly hasMore: boolean;
  readonly hasProgressed: boolean;
  /** A relay did not answer, or something could not be opened. */
  readonly hasFailed: boolean;
  readonly opened: number;
  readonly unopened: number;
}

/** A signer outside the program is asked for each wrap, so it gets few at a time. */
const PAGE = { local: 500, asked: 50 };
const PAGES = { local: 6, asked: 2 };

const wrapsPerPage = ({ method }: Dm17Context) => (needsDecryptConsent(method) ? PAGE.asked : PAGE.local);
const pagesPerStep = ({ method }: Dm17Context) => (needsDecryptConsent(method) ? PAGES.asked : PAGES.local);

/** Whether a relay may still hold something that this device has not read. */
export async function hasOlderWraps({ relays, self }: Pick<Dm17Context, 'relays' | 'self'>): Promise<boolean> {
  return unreadRelays(relays, await readDmCursor(self)).length > 0;
}

const unreadRelays = (relays: readonly RelayUrl[], { relayExhaustedAt }: DmSyncCursor): RelayUrl[] =>
  relays.filter((relay) => !relayExhaustedAt?.[relay] && !isRelayCoolingDown(relay));

/** Reads a few pages of each relay. Steps of one account run one after another. */
export const dm17HistoryWalk = (context: Dm17Context, options: WalkOptions = {}): Promise<HistoryStep> =>
  runSerialByKey(`dm-history:${context.self}`, () => walkStep(context, options));

async function walkStep(context: Dm17Context, options: WalkOptions): Promise<HistoryStep> {
  const { interactive, signal } = options;
  const { relays, self } = context;
  await relayTimeSettled();
  const startSecs = nowSeconds();
  const cursor = await readDmCursor(self);
  const pass = new LetterPass(context, { interactive, isHistory: true, signal });
  const walks = await Promise.all(
    unreadRelays(relays, cursor).map((relay) => walkRelay(context, relay, cursor.relayOldest?.[relay], pass, options)),
  );
  const isIntact = await pass.end();
  const moved = walks.filter(({ hasMoved }) => hasMoved);
  const mayNote = isIntact && !signal?.aborted && !isSyncStopped();
  if (mayNote && moved.length > 0) {
    const fromTop = moved.filter(({ relay }) => cursor.relayOldest?.[relay] === undefined);
    const update: DmSyncCursor = {
      // What arrives after the start is dated later than this, and left to the scan.
      relayNewest: Object.fromEntries(fromTop.map(({ relay }) => [relay, startSecs - GIFT_WRAP_JITTER_SECS])),
      relayOldest: Object.fromEntries(moved.flatMap(({ relay, until }) => (until ? [[relay, until]] : []))),
      relayExhaustedAt: Object.fromEntries(moved.flatMap(({ relay, until }) => (until ? [] : [[relay, deviceMs()]]))),
    };
    await mergeDmCursor(self, update, relays);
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
  /** Where the next step begins; nothing at the end. */
  readonly until?: number;
  readonly hasMoved: boolean;
  readonly hasFailed: boolean;
}

async function walkRelay(
  context: Dm17Context,
  relay: RelayUrl,
  from: number | undefined,
  pass: LetterPass,
  { interactive, signal }: WalkOptions,
): Promise<RelayWalk> {
  const turn = interactive ? undefined : 'bulk';
  let until = from;
  let hasMoved = false;
  try {
    for (let page = 0; page < pagesPerStep(context) && !signal?.aborted; page++) {
      const ask = (bounds: NostrFilter) => askForLetters(context, relay, bounds, { signal, turn });
      const older = await readOlderPage(ask, until, wrapsPerPage(context));
      hasMoved = true;
      until = older.until;
      // While these are opened, the relay need not wait, but no more than one page may pile up.
      await pass.take(older.wraps);
      if (until === undefined) break;
    }
    return { relay, hasMoved, hasFailed: false, ...(until !== undefined && { until }) };
  } catch {
    return { relay, hasMoved, hasFailed: !signal?.aborted, ...(until !== undefined && { until }) };
  }
}
