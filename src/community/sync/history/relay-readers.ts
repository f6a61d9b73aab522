// Relays don't support paging: they send the newest events that match a request, fewer than requested if they have a
// limit of their own, and don't say what they left out. So each relay continues from the oldest second that it has
// sent, and that second is requested separately.
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { streamAuthSettled } from '#src/core/relay/stream-auth.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream } from '#src/community/protocol/types.ts';
import type { HistoryPool } from './types.ts';
import { waitForStreamAuth } from './wait-for-stream-auth.ts';

const PAGE_WRAPS = 50;
const RELAY_TIMEOUT_MS = 8_000;
const STRAGGLER_MS = 500;
/** More than any relay sends. Each stops at its own limit. */
const SECOND_WRAPS = 10_000;
/** For one page. Some relays ask for a login again with each request. */
const MAX_REQUESTS = 2;

interface ReadingOptions {
  readonly pool: HistoryPool;
  readonly relays: readonly RelayUrl[];
  readonly streams: readonly ChannelStream[];
  readonly signal: AbortSignal;
  readonly until?: number;
  readonly since?: number;
  readonly pageWraps?: number;
}

interface Reader {
  readonly relay: RelayUrl;
  /** The newest second that hasn't been read yet. */
  cursor?: number;
  state: 'reading' | 'done' | 'lost';
  /** Whether it was interrupted so that the others could continue. It is read when they are done. */
  isSlow: boolean;
}

/**
 * The largest answer that each relay has given. An answer of less than half that length wasn't cut off. A longer one
 * may have been, even if it is below the maximum, because forged events were removed from it.
 */
const largestAnswers = new Map<RelayUrl, number>();

/** Reads the same channel backwards from several relays. */
export class RelayReaders {
  readonly #options: ReadingOptions;
  readonly #readers: readonly Reader[];

  constructor(options: ReadingOptions) {
    this.#options = options;
    this.#readers = options.relays.map((relay) => ({ relay, cursor: options.until, state: 'reading', isSlow: false }));
  }

  get areReading(): boolean {
    return this.#readers.some(({ state }) => state === 'reading');
  }

  /** Relays that failed before they were read to the end. */
  get lost(): RelayUrl[] {
    return this.#readers.filter(({ state }) => state === 'lost').map(({ relay }) => relay);
  }

  /**
   * The second down to which all relays have been read, except for slow ones. `oldest`: the date of the oldest wrap
   * received, which is the bottom if all are done.
   */
  coveredDownTo(oldest: number | undefined): number | undefined {
    const leading = this.#readers.filter(({ state, isSlow }) => state === 'done' || (state === 'reading' && !isSlow));
    const reading = leading.filter(({ state }) => state === 'reading');
    if (reading.length === 0) return leading.length > 0 ? oldest : undefined;
    const cursors = reading.flatMap(({ cursor }) => cursor ?? []);
    return cursors.length === reading.length ? Math.max(...cursors) + 1 : undefined;
  }

  /**
   * Reads the next wraps of each relay. `rest` completes the seconds in which the answers ended. It arrives later, so
   * that decryption can start.
   */
  async readPage(): Promise<{ readonly wraps: NostrEvent[]; readonly rest: Promise<NostrEvent[]> }> {
    const controller = new AbortController();
    const signal = AbortSignal.any([this.#options.signal, controller.signal]);
    let timer: ReturnType<typeof setTimeout> | undefined;
    const answers = await Promise.all(
      this.#inTurn().map(async (reader) => {
        try {
          const wraps = await this.#readNewest(reader, signal);
          // Once one relay has sent something, the others get a short time to do the same.
          if (wraps.length > 0) timer ??= setTimeout(() => controller.abort(), STRAGGLER_MS);
          return { reader, wraps };
        } catch {
          if (controller.signal.aborted) reader.isSlow = true;
          else reader.state = 'lost';
          return undefined;
        }
      }),
    );
    clearTimeout(timer);
    const given = answers.filter((answer) => answer !== undefined);
    const rest = Promise.all(given.map(({ reader, wraps }) => this.#finishSecond(reader, wraps)));
    return { wraps: given.flatMap(({ wraps }) => wraps), rest: rest.then((lists) => lists.flat()) };
  }

  #inTurn(): Reader[] {
    const reading = this.#readers.filter(({ state }) => state === 'reading');
    const quick = reading.filter(({ isSlow }) => !isSlow);
    return quick.length > 0 ? quick : reading;
  }

  async #readNewest({ relay, cursor }: Reader, signal: AbortSignal): Promise<NostrEvent[]> {
    const { since, streams } = this.#options;
    const keys = streams.map(({ group }) => group);
    // On a slow network, the relay may only ask for a login after it has received the first request.
    for (let request = 0; request < MAX_REQUESTS; request++) {
      const isLoggedIn = await abortable(
        waitForStreamAuth(relay, () => keys),
        signal,
      );
      if (!isLoggedIn) break;
      const wraps = await this.#query(relay, { limit: this.#pageWraps, until: cursor, since }, signal);
      if (wraps) return wraps;
    }
    throw new Error(`${relay} awaits a login`);
  }

  get #pageWraps(): number {
    return this.#options.pageWraps ?? PAGE_WRAPS;
  }

  /** Advances the reader. Resolves to the wraps that its answer lacked of the second in which it ended. */
  async #finishSecond(reader: Reader, wraps: readonly NostrEvent[]): Promise<NostrEvent[]> {
    const { relay } = reader;
    const largest = largestAnswers.get(relay) ?? 0;
    if (wraps.length === 0 || wraps.length * 2 < Math.min(this.#pageWraps, largest)) {
      reader.state = 'done';
      return [];
    }
    const { signal, since = 1 } = this.#options;
    const second = Math.min(...wraps.map(({ created_at }) => created_at));
    try {
      const all = await this.#query(relay, { limit: SECOND_WRAPS, since: second, until: second }, signal);
      if (!all) throw new Error(`${relay} awaits a login`);
      largestAnswers.set(relay, Math.max(largest, wraps.length, all.length));
      reader.cursor = second - 1;
      if (reader.cursor < since) reader.state = 'done';
      const known = new Set(wraps.map(({ id }) => id));
      return all.filter(({ id }) => !known.has(id));
    } catch {
      reader.state = 'lost';
      return [];
    }
  }

  /** Resolves to `undefined` if the relay awaits a login. */
  async #query(relay: RelayUrl, bounds: WrapBounds, signal: AbortSignal): Promise<NostrEvent[] | undefined> {
    const { pool, streams } = this.#options;
    const authors = [...new Set(streams.map(({ group }) => group.pk))];
    if (authors.length === 0) return [];
    const given = Object.entries(bounds).filter(([, value]) => value !== undefined);
    const filter: NostrFilter = { kinds: [STREAM_WRAP_KIND], authors, ...Object.fromEntries(given) };
    const wraps = await pool.relay(relay).queryStrict([filter], { signal, timeoutMs: RELAY_TIMEOUT_MS });
    // A relay that requires an authentication for a stream returns nothing until that is complete.
    return wraps.length > 0 || streamAuthSettled(relay, authors) ? wraps : undefined;
  }
}

type WrapBounds = Pick<NostrFilter, 'limit' | 'until' | 'since'>;
