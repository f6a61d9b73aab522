import { BoundedSet } from '#src/core/bounded-set.ts';
import { every, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { onLiveRequestAnswered } from '#src/core/wire/relay-subscription.ts';
import { isGiftWrapFilter } from '#src/core/wire/round-filters.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import type { WireSource } from '#src/core/wire/types.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { clearArrivalTimeCache } from '../store/arrival-times.ts';
import type { Dm17Context } from '../types.ts';
import { oweDmScan, scanDm17Inbox } from './scan-inbox.ts';
import { noteArrivalOf, takeLetters } from './take-letters.ts';

const SCAN_EVERY_MS = 60_000;
/** After so long elsewhere, sockets and timers may have slept. */
const AWAY_MS = 30_000;
const MAX_SEEN = 4_096;
/** Relays answer one after another, and one scan does for all of them. */
const CATCH_UP_DELAY_MS = 2_000;
const CATCH_UP_EVERY_MS = 60_000;

let readers = 0;

/** While somebody reads private messages, the person may be asked whether a new one shall be opened. */
export function readInbox(): Release {
  readers++;
  return () => {
    readers--;
  };
}

/** Takes in private messages as they arrive, and looks now and then for what was missed. */
export function watchDmInbox(context: Dm17Context): Release {
  const scan = () => void scanDm17Inbox(context);
  const scanAll = () => void scanDm17Inbox(context, { full: true, interactive: readers > 0 });
  const catchUp = new CatchUpScans(scanAll);
  /** All relays send the same. */
  const seen = new BoundedSet<string>(MAX_SEEN);
  const releases = [
    registerWireHandler('letters', {
      accepts: (event) => isLetterFor(event, context.self),
      async take(wraps, source) {
        const fresh = wraps.filter(({ id }) => seen.addNew(id));
        acceptLiveDmWraps(context, fresh, source);
        return {};
      },
    }),
    every(SCAN_EVERY_MS, () => globalThis.document?.visibilityState !== 'hidden' && scan()),
    onReturn(AWAY_MS, scanAll),
    onLiveRequestAnswered((request) => {
      if (request.some((filter) => isGiftWrapFilter(filter) && filter['#p']?.includes(context.self))) catchUp.request();
    }),
    // A scan that is due is left to the next watch.
    () => catchUp.stop() && oweDmScan(context.self),
    // The phone's own service has seen messages coming meanwhile, and hands them over now.
    onAppStateChange((isActive) => isActive && clearArrivalTimeCache()),
  ];
  globalThis.addEventListener?.('online', scanAll);
  scan();
  return () => {
    for (const release of releases) release();
    globalThis.removeEventListener?.('online', scanAll);
  };
}

/**
 * A new live request brings only the newest wraps by date, and dates are random within two days (NIP-59). So what came
 * before it was open is scanned for afterwards.
 */
class CatchUpScans {
  readonly #scan: () => void;
  #lastMs = -Infinity;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(scan: () => void) {
    this.#scan = scan;
  }

  /** Scans soon, but not within a minute of the last time. */
  request(): void {
    const waitMs = Math.max(CATCH_UP_DELAY_MS, this.#lastMs + CATCH_UP_EVERY_MS - steadyMs());
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#lastMs = steadyMs();
      this.#scan();
    }, waitMs);
  }

  /** Returns whether a scan was due. */
  stop(): boolean {
    clearTimeout(this.#timer);
    return this.#timer !== undefined;
  }
}

/** Invites to communities come in such wraps too, and say so. */
const isLetterFor = ({ kind, tags }: NostrEvent, self: string): boolean =>
  kind === GIFT_WRAP_KIND &&
  tags.some(([name, value]) => name === 'p' && value === self) &&
  !tags.some(([name, value]) => name === 'k' && value === String(DIRECT_INVITE_KIND));

/** A signer elsewhere may take minutes, and the relay has other things to say. So nobody waits for these. */
function acceptLiveDmWraps(context: Dm17Context, wraps: readonly NostrEvent[], { live }: WireSource): void {
  if (live) noteArrivalOf(wraps, nowSeconds());
  void takeLetters(context, wraps, { interactive: readers > 0 }).then(({ isDone }) => {
    // The next scan brings them again.
    if (!isDone) oweDmScan(context.self);
  });
}

/** Calls when the page is looked at again after at least `awayMs`. */
function onReturn(awayMs: number, onBack: () => void): Release {
  if (typeof document === 'undefined') return () => {};
  let leftMs: number | undefined;
  const onChange = () => {
    if (document.visibilityState === 'hidden') leftMs = steadyMs();
    else if (leftMs !== undefined && steadyMs() - leftMs >= awayMs) onBack();
  };
  document.addEventListener('visibilitychange', onChange);
  return () => document.removeEventListener('visibilitychange', onChange);
}
