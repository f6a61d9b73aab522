// Short-lived signals of encrypted channels: who types, who is in a call. Relays pass them on and keep none of them, so
// they take no part in the history and have one small request a relay to themselves.
import { steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { ListenersByKey } from '#src/core/listeners.ts';
import { EPHEMERAL_STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';

type Pool = Pick<RelayPool, 'relay'>;
/** `isStored`: some relays keep signals all the same, and send them to whoever asks later. */
type OnWrap = (wrap: NostrEvent, isStored: boolean) => void;

/** A channel that is opened watches several streams one after another. */
const GATHER_MS = 50;
/** The same for changes of an open request: a slow device watches a community's calls one after another. */
const CHANGE_GATHER_MS = 1_000;
/** A request that has ended, because its relay was out of reach, is made again: after longer and longer times. */
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** How long a request that is replaced by another may go on beside it. */
const LONGEST_OVERLAP_MS = 5_000;

const OLDEST_MS = 300_000;
const EARLIEST_MS = 60_000;

/** Whether a signal sent at `ms` still says something now. */
export const isWithinClockWindow = (ms: number, nowMs: number): boolean =>
  ms >= nowMs - OLDEST_MS && ms <= nowMs + EARLIEST_MS;

const relays = new WeakMap<Pool, Map<string, RelayWatch>>();

/** Calls back with the signals that come from this relay at this stream's address. */
export function watchGroupWraps(pool: Pool, relayUrl: string, streamPk: Pubkey, onWrap: OnWrap): Release {
  const ofPool = relays.get(pool) ?? new Map<string, RelayWatch>();
  relays.set(pool, ofPool);
  let watch = ofPool.get(relayUrl);
  if (!watch) ofPool.set(relayUrl, (watch = new RelayWatch(pool, relayUrl)));
  return watch.add(streamPk, onWrap);
}

/** Somebody waits for the next signals, so the request for them no longer waits for a calm moment. */
export const hurryGroupWraps = (pool: Pool, relayUrl: string): void => relays.get(pool)?.get(relayUrl)?.hurry();

class RelayWatch {
  readonly #pool: Pool;
  readonly #url: string;
  readonly #handlers = new ListenersByKey<string, [wrap: NostrEvent, isStored: boolean]>();
  #request: { readonly addresses: string; readonly controller: AbortController } | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isGathering = false;
  #hasAsked = false;
  /** The relay hasn't been asked yet. */
  #isPutOff = false;
  #pauseMs = FIRST_PAUSE_MS;

  constructor(pool: Pool, url: string) {
    this.#pool = pool;
    this.#url = url;
  }

  add(streamPk: Pubkey, onWrap: OnWrap): Release {
    const release = this.#handlers.subscribe(streamPk, onWrap);
    this.#gather();
    return () => {
      release();
      this.#gather();
    };
  }

  hurry(): void {
    this.#hasAsked = true;
    if (this.#isPutOff) {
      this.#isPutOff = false;
      this.#request?.controller.abort();
      this.#request = undefined;
    } else if (!this.#isGathering) return;
    this.#openIn(0);
  }

  #gather(): void {
    if (this.#isGathering) return;
    this.#isGathering = true;
    this.#openIn(this.#request ? CHANGE_GATHER_MS : GATHER_MS);
  }

  #openIn(delayMs: number): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      this.#isGathering = false;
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
    // Some relays never say that they have sent all.
    if (former) setTimeout(() => former.abort(), LONGEST_OVERLAP_MS);
  }

  /** `former`: stays open until the relay answers this one. What comes in between would be lost, as relays keep nothing. */
  async #listen(authors: string[], signal: AbortSignal, former?: AbortController): Promise<void> {
    const filter = { kinds: [EPHEMERAL_STREAM_WRAP_KIND], authors };
    // A page that has just been opened soon wants more.
    const turn = this.#hasAsked && !this.#isPutOff ? undefined : 'later';
    if (this.#isPutOff) former?.abort();
    this.#hasAsked = true;
    this.#isPutOff = turn === 'later';
    const startMs = steadyMs();
    let isStored = true;
    try {
      for await (const message of this.#pool
        .relay(this.#url)
        .req([filter], { signal, turn, isLasting: true, cache: false })) {
        this.#isPutOff = false;
        former?.abort();
        if (message[0] === 'EVENT') this.#handlers.notify(message[2].pubkey, message[2], isStored);
        else isStored = false;
      }
    } catch {
      // The relay is out of reach.
    }
    former?.abort();
    if (signal.aborted) return;
    this.#request = undefined;
    if (steadyMs() - startMs > LONGEST_PAUSE_MS) this.#pauseMs = FIRST_PAUSE_MS;
    if (!this.#isGathering) this.#openIn(this.#pauseMs);
    this.#pauseMs = Math.min(this.#pauseMs * 2, LONGEST_PAUSE_MS);
  }
}
