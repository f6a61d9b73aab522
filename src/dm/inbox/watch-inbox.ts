import { BoundedSet } from '#src/core/bounded-set.ts';
import { every, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onAnswersRefuted } from '#src/core/relay/relay-logins.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { onLiveRequestAnswered } from '#src/core/wire/relay-subscription.ts';
import { isGiftWrapFilter } from '#src/core/wire/round-filters.ts';
import { registerWireHandler } from '#src/core/wire/router.ts';
import { GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';
import { throttled } from '#src/community/sync/history/throttle.ts';
import { clearArrivalTimeCache } from '../store/arrival-times.ts';
import type { Dm17Context } from '../types.ts';
import { oweDmScan, scanDm17Inbox } from './scan-inbox.ts';
import { noteArrivalOf, takeDms } from './take-dms.ts';

const SCAN_EVERY_MS = 60_000;
/** After this time in the background, sockets and timers may have been suspended. */
const AWAY_MS = 30_000;
const MAX_SEEN = 4_096;
/** Relays answer one after another, and one scan covers all of them. */
const CATCH_UP_DELAY_MS = 2_000;
const CATCH_UP_EVERY_MS = 60_000;
/**
 * Anybody can send any number of messages, and each change of the conversations renders their lists. So what arrives
 * within this time after a message is handled together.
 */
const GATHER_MS = 250;

let readers = 0;

/** While private messages are on screen, the user may be asked whether to decrypt new ones. */
export function readInbox(): Release {
  readers++;
  return () => {
    readers--;
  };
}

/** Handles private messages as they arrive, and scans regularly for missed ones. */
export function watchDmInbox(context: Dm17Context): Release {
  const scan = () => void scanDm17Inbox(context);
  const scanAll = () => void scanDm17Inbox(context, { full: true, interactive: readers > 0 });
  const catchUp = new CatchUpScans(scanAll);
  /** Relays send the same wraps. */
  const seen = new BoundedSet<string>(MAX_SEEN);
  const arrived: NostrEvent[] = [];
  const taking = throttled(GATHER_MS, () => takeLiveDmWraps(context, arrived.splice(0)));
  const releases = [
    registerWireHandler('letters', {
      accepts: (event) => isDmFor(event, context.self),
      async take(wraps, { live }) {
        const fresh = wraps.filter(({ id }) => seen.addNew(id));
        if (live) noteArrivalOf(fresh, nowSeconds());
        arrived.push(...fresh);
        if (fresh.length > 0) taking.ringAtOnce();
        return {};
      },
    }),
    every(SCAN_EVERY_MS, () => globalThis.document?.visibilityState !== 'hidden' && scan()),
    onReturn(AWAY_MS, scanAll),
    onLiveRequestAnswered((request) => {
      if (request.some((filter) => isGiftWrapFilter(filter) && filter['#p']?.includes(context.self))) catchUp.request();
    }),
    onAnswersRefuted((relay) => context.relays.some((url) => url === relay) && catchUp.request()),
    () => taking.flush(),
    // If a scan is still pending, the next watcher must run it.
    () => catchUp.stop() && oweDmScan(context.self),
    // The phone's background service has recorded arrivals meanwhile, so they are read again.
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
 * A new live request returns only the newest wraps by date, and their dates are random within two days (NIP-59). So
 * wraps that arrived earlier must be found by a scan afterwards.
 */
class CatchUpScans {
  readonly #scan: () => void;
  #lastMs = -Infinity;
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(scan: () => void) {
    this.#scan = scan;
  }

  /** Scans soon, but at most once a minute. */
  request(): void {
    const waitMs = Math.max(CATCH_UP_DELAY_MS, this.#lastMs + CATCH_UP_EVERY_MS - steadyMs());
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#lastMs = steadyMs();
      this.#scan();
    }, waitMs);
  }

  /** Returns whether a scan was pending. */
  stop(): boolean {
    clearTimeout(this.#timer);
    return this.#timer !== undefined;
  }
}

/** Excludes invites to communities, which use the same kind of wrap and have a tag that says so. */
const isDmFor = ({ kind, tags }: NostrEvent, self: string): boolean =>
  kind === GIFT_WRAP_KIND &&
  tags.some(([name, value]) => name === 'p' && value === self) &&
  !tags.some(([name, value]) => name === 'k' && value === String(DIRECT_INVITE_KIND));

/** An external signer may take minutes, and the relay has other events to deliver, so this doesn't wait. */
function takeLiveDmWraps(context: Dm17Context, wraps: readonly NostrEvent[]): void {
  void takeDms(context, wraps, { interactive: readers > 0 }).then(({ isDone }) => {
    // The next scan fetches them again.
    if (!isDone) oweDmScan(context.self);
  });
}

/** Calls `onBack` when the page becomes visible again after at least `awayMs`. */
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
