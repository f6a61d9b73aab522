// Relays don't support paging: they send the newest events that match a request, fewer than requested if they have a
// limit of their own, and don't say what they left out. So each relay continues from the oldest second that it has
// sent, and that second is requested separately.
import { RelaySubscriptionClosedError } from '#src/core/contracts/errors.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream } from '#src/community/protocol/types.ts';
import { type LaneRequest, type LaneStep, restRequests, StreamLanes } from './stream-lanes.ts';
import type { HistoryPool } from './types.ts';
import { waitForStreamAuth } from './wait-for-stream-auth.ts';

const PAGE_WRAPS = 50;
const RELAY_TIMEOUT_MS = 8_000;
const STRAGGLER_MS = 500;

interface ReadingOptions {
  readonly pool: HistoryPool;
  readonly relays: readonly RelayUrl[];
  readonly streams: readonly ChannelStream[];
  readonly signal: AbortSignal;
  readonly until?: number;
  readonly since?: number;
  readonly pageWraps?: number;
  readonly onHidden?: ((pubkeys: readonly string[]) => void) | undefined;
}

interface Reader {
  readonly relay: RelayUrl;
  readonly lanes: StreamLanes;
  isLost: boolean;
  /** Whether it was interrupted so that the others could continue. It is read when they are done. */
  isSlow: boolean;
}

/** What a relay has sent, and how far that brings its reader. */
interface Answer {
  readonly reader: Reader;
  readonly all: readonly NostrEvent[];
  readonly steps: readonly LaneStep[];
  readonly wraps: readonly NostrEvent[];
}

/**
 * The length of the longest answer that each relay has given to a filter. An answer of less than half that length
 * wasn't cut off. A longer one may have been, even if it is below the maximum, because forged events were removed from
 * it.
 */
const longestAnswers = new Map<RelayUrl, number>();

/** Reads the same channel backwards from several relays. */
export class RelayReaders {
  readonly #options: ReadingOptions;
  readonly #readers: readonly Reader[];
  /** Whether all relays that failed may only be hiding the channel. */
  areHiding = true;

  constructor(options: ReadingOptions) {
    this.#options = options;
    this.#readers = options.relays.map((relay) => {
      const lanes = new StreamLanes(options.streams, options);
      return { relay, lanes, isLost: false, isSlow: false };
    });
  }

  get areReading(): boolean {
    return this.#readers.some(isReading);
  }

  /** Relays that failed before they were read to the end. */
  get lost(): RelayUrl[] {
    return this.#readers.filter(({ isLost }) => isLost).map(({ relay }) => relay);
  }

  /**
   * The second down to which all relays have been read, except for slow ones. `oldest`: the date of the oldest wrap
   * received, which is the bottom if all are done.
   */
  coveredDownTo(oldest: number | undefined): number | undefined {
    const leading = this.#readers.filter((reader) => !reader.isLost && !(reader.isSlow && isReading(reader)));
    const reading = leading.filter(isReading);
    if (reading.length === 0) return leading.length > 0 ? oldest : undefined;
    const cursor = Math.max(...reading.map(({ lanes }) => lanes.cursor));
    return cursor < Infinity ? cursor + 1 : undefined;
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
          const answer = await this.#readNewest(reader, signal);
          // Once one relay has sent something, the others get a short time to do the same.
          if (answer.all.length > 0) timer ??= setTimeout(() => controller.abort(), STRAGGLER_MS);
          return answer;
        } catch (error) {
          if (controller.signal.aborted) reader.isSlow = true;
          else this.#lose(reader, error);
          return undefined;
        }
      }),
    );
    clearTimeout(timer);
    const given = answers.filter((answer) => answer !== undefined);
    const rest = Promise.all(given.map((answer) => this.#finishSeconds(answer)));
    return { wraps: given.flatMap(({ wraps }) => wraps), rest: rest.then((lists) => lists.flat()) };
  }

  #inTurn(): Reader[] {
    const reading = this.#readers.filter(isReading);
    const quick = reading.filter(({ isSlow }) => !isSlow);
    return quick.length > 0 ? quick : reading;
  }

  async #readNewest(reader: Reader, signal: AbortSignal): Promise<Answer> {
    const { lanes, relay } = reader;
    const { pageWraps = PAGE_WRAPS, streams } = this.#options;
    const keys = streams.map(({ group }) => group);
    const requests = lanes.nextRequests(pageWraps);
    const isLoggedIn = await abortable(
      waitForStreamAuth(relay, () => keys),
      signal,
    );
    if (!isLoggedIn) throw new Error(`${relay} awaits a login`);
    const all = await this.#query(relay, requests, signal);
    const longest = longestAnswers.get(relay) ?? 0;
    return { reader, all, ...lanes.divide(requests, all, { longest, pageWraps }) };
  }

  /** Advances the reader. Resolves to the wraps that the answer lacked of the seconds in which it ended. */
  async #finishSeconds({ all, reader, steps }: Answer): Promise<NostrEvent[]> {
    const { lanes, relay } = reader;
    const requests = restRequests(steps);
    try {
      const rest = requests.length > 0 ? await this.#query(relay, requests, this.#options.signal) : [];
      const lengths = [all, rest].map((answer) => lanes.longestPart(answer));
      longestAnswers.set(relay, Math.max(longestAnswers.get(relay) ?? 0, ...lengths));
      lanes.advance(steps);
      const known = new Set(all.map(({ id }) => id));
      return rest.filter(({ id }) => !known.has(id));
    } catch (error) {
      this.#lose(reader, error);
      return [];
    }
  }

  #lose(reader: Reader, error: unknown): void {
    reader.isLost = true;
    this.areHiding &&= error instanceof RelaySubscriptionClosedError && error.isHidden;
  }

  #query(relay: RelayUrl, requests: readonly LaneRequest[], signal: AbortSignal): Promise<NostrEvent[]> {
    const filters = requests.map(({ lane: { authors }, limit, since, until }) => ({
      kinds: [STREAM_WRAP_KIND],
      authors,
      limit,
      ...(until < Infinity && { until }),
      ...(since > 1 && { since }),
    }));
    const { onHidden, pool } = this.#options;
    return collectUntilEose(pool.relay(relay), filters, { signal, timeoutMs: RELAY_TIMEOUT_MS, onHidden });
  }
}

const isReading = ({ isLost, lanes }: Reader): boolean => !isLost && lanes.cursor > 0;
