// Watches the short-lived signals of encrypted channels, such as who is typing or in a call. Relays forward them
// without storing them, so they aren't part of the history and have one small subscription per relay of their own.
import { steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayPool, RequestTurn } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { openSignal } from './open-signals.ts';

type Pool = Pick<RelayPool, 'relay'>;
/**
 * `isStored`: the relay sent the signal from its storage. Some relays store signals nevertheless and send them to later
 * subscribers. `isEarly`: older signals haven't been opened yet, because too many have arrived.
 */
type OnSignal = (signal: OpenedRumorRow, isStored: boolean, isEarly: boolean) => void;

/** Collects changes for one request, as opening a channel watches several streams one after another. */
const GATHER_MS = 50;
/**
 * An open request is only changed when no more changes have come for a while: a slow device watches a community's calls
 * one after another.
 */
const QUIET_MS = 2_000;
const LONGEST_GATHER_MS = 10_000;
/** A request that ended because its relay was unreachable is repeated, after longer and longer pauses. */
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** The first request of a page lets all others go first for this long. */
const FIRST_WAIT_MS = 5_000;
/** How long a replaced request may stay open beside its successor. */
const LONGEST_OVERLAP_MS = 5_000;

const OLDEST_MS = 300_000;
const EARLIEST_MS = 60_000;

/** Whether a signal sent at `ms` still matters. */
export const isWithinClockWindow = (ms: number, nowMs: number): boolean =>
  ms >= nowMs - OLDEST_MS && ms <= nowMs + EARLIEST_MS;

const relays = new WeakMap<Pool, Map<string, RelayWatch>>();

/** Calls `onSignal` with the signals that this relay sends from the stream's address. */
export function watchGroupWraps(pool: Pool, relayUrl: string, stream: StreamKey, onSignal: OnSignal): Release {
  const ofPool = relays.get(pool) ?? new Map<string, RelayWatch>();
  relays.set(pool, ofPool);
  let watch = ofPool.get(relayUrl);
  if (!watch) ofPool.set(relayUrl, (watch = new RelayWatch(pool, relayUrl)));
  return watch.add(stream, onSignal);
}

/** Sends a delayed request now, because the caller is waiting for the next signals. */
export const hurryGroupWraps = (pool: Pool, relayUrl: string): void => relays.get(pool)?.get(relayUrl)?.hurry();

class RelayWatch {
  readonly #pool: Pool;
  readonly #url: string;
  readonly #handlers = new ListenersByKey<string, Parameters<OnSignal>>();
  readonly #streams = new Map<string, StreamKey>();
  #request: { readonly addresses: string; readonly controller: AbortController } | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  /** Since when changes have been waiting. */
  #gatheringMs: number | undefined;
  /**
   * Until a request has been answered, the others go first: a page that has just opened will soon watch more streams.
   */
  #turn: RequestTurn | undefined = 'later';
  #pauseMs = FIRST_PAUSE_MS;

  constructor(pool: Pool, url: string) {
    this.#pool = pool;
    this.#url = url;
    setTimeout(() => this.#turn && this.hurry('bulk'), FIRST_WAIT_MS);
  }

  add(stream: StreamKey, onSignal: OnSignal): Release {
    const release = this.#handlers.subscribe(stream.pk, onSignal);
    this.#streams.set(stream.pk, stream);
    this.#gather();
    return () => {
      release();
      if (!this.#handlers.has(stream.pk)) this.#streams.delete(stream.pk);
      this.#gather();
    };
  }

  #receive(wrap: NostrEvent, isStored: boolean): void {
    const stream = this.#streams.get(wrap.pubkey);
    if (!stream) return;
    openSignal(wrap, stream, (signal, isEarly) => this.#handlers.notify(stream.pk, signal, isStored, isEarly));
  }

  hurry(turn?: 'bulk'): void {
    const waiting = this.#turn && this.#request;
    this.#turn = turn;
    if (waiting) {
      waiting.controller.abort();
      this.#request = undefined;
    } else if (this.#gatheringMs === undefined) return;
    this.#openIn(0);
  }

  #gather(): void {
    const nowMs = steadyMs();
    this.#gatheringMs ??= nowMs;
    const quietMs = this.#request ? QUIET_MS : GATHER_MS;
    this.#openIn(Math.min(quietMs, this.#gatheringMs + LONGEST_GATHER_MS - nowMs));
  }

  #openIn(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#gatheringMs = undefined;
      this.#open();
    }, delayMs);
  }

  #open(): void {
    const authors = this.#handlers.keys.toSorted();
    const addresses = authors.join();
    if (this.#request?.addresses === addresses) return;
    const former = this.#request?.controller;
    this.#request = undefined;
    if (authors.length === 0) return former?.abort();
    const controller = new AbortController();
    this.#request = { addresses, controller };
    void this.#listen(authors, controller.signal, former);
    // Some relays never send EOSE.
    if (former) setTimeout(() => former.abort(), LONGEST_OVERLAP_MS);
  }

  /**
   * `former`: the previous request, which stays open until the relay answers the new one. Signals sent in between would
   * be lost, as relays don't store them.
   */
  async #listen(authors: string[], signal: AbortSignal, former?: AbortController): Promise<void> {
    const filter = { kinds: [EPHEMERAL_STREAM_WRAP_KIND], authors };
    const turn = this.#turn;
    if (turn) former?.abort();
    const startMs = steadyMs();
    let isStored = true;
    try {
      for await (const message of this.#pool
        .relay(this.#url)
        .req([filter], { signal, turn, isLasting: true, cache: false })) {
        this.#turn = undefined;
        former?.abort();
        if (message[0] === 'EVENT') this.#receive(message[2], isStored);
        else isStored = false;
      }
    } catch {
      // The relay is unreachable.
    }
    former?.abort();
    if (signal.aborted) return;
    this.#request = undefined;
    if (steadyMs() - startMs > LONGEST_PAUSE_MS) this.#pauseMs = FIRST_PAUSE_MS;
    if (this.#gatheringMs === undefined) this.#openIn(this.#pauseMs);
    this.#pauseMs = Math.min(this.#pauseMs * 2, LONGEST_PAUSE_MS);
  }
}
