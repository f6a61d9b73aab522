import { chunksOf } from '../chunks-of.ts';
import { nowSeconds, sleep } from '../clock.ts';
import { RelaySubscriptionClosedError } from '../contracts/errors.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { groupBy } from '../group-by.ts';
import { MAX_PAGES, PageReader } from '../relay/read-in-pages.ts';
import { followedIn, shapeOf, withFollowed } from './followed-in-filter.ts';

const PAGE_EVENTS = 500;
const SILENT_MS = 20_000;
const FIRST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;
/** Relays take messages of some 60,000 characters, and each address has 67. */
const MAX_VALUES = 500;

interface Reading {
  readonly shape: string;
  readonly pages: PageReader;
  pageCount: number;
}

interface BacklogReader {
  readonly relay: Pick<RelayClient, 'req'>;
  readonly signal: AbortSignal;
  readonly keep: (events: readonly NostrEvent[]) => Promise<void>;
  /** There are too many pages: what is as old as `untilSecs` is left out. */
  readonly leaveOut: (filter: NostrFilter, untilSecs: number) => Promise<void>;
}

/**
 * What a relay has left out of its answers. Relays stop at limits of their own and don't say so, hence all of it is read in
 * pages. What has been read stays read when the connection or the plan changes.
 */
export class Backlog {
  /** What has been wanted of each shape. */
  readonly #asked = new Map<string, Set<string>>();
  #readings: Reading[] = [];
  #startSecs = 0;
  #newestSecs = 0;
  #turn: Promise<void> = Promise.resolve();
  /** How often the device could not keep something before. Each later time spoils what was read. */
  readonly lossesBefore: number;

  constructor(lossesBefore: number) {
    this.lossesBefore = lossesBefore;
  }

  get isEmpty(): boolean {
    return this.#readings.length === 0;
  }

  /** All that was stored until then is read, in unix seconds. */
  get startSecs(): number {
    return this.#startSecs;
  }

  /** The date of the newest event that has come; 0 when there was none. */
  get newestSecs(): number {
    return this.#newestSecs;
  }

  /** Replaces what is wanted. Filters of one shape are read as one. */
  want(filters: readonly NostrFilter[], nowSecs: number): void {
    this.#startSecs ||= nowSecs;
    const byShape = groupBy(filters, shapeOf);
    this.#readings = this.#readings.filter(({ shape }) => byShape.has(shape));
    for (const shape of this.#asked.keys()) if (!byShape.has(shape)) this.#asked.delete(shape);
    for (const [shape, alike] of byShape) {
      const asked = this.#asked.get(shape) ?? new Set();
      this.#asked.set(shape, asked);
      for (const [since, same] of groupBy(alike, (filter) => filter.since)) {
        const values = new Set(same.flatMap((filter) => followedIn(filter) ?? ANYTHING));
        for (const value of asked) values.delete(value);
        for (const some of chunksOf([...values], MAX_VALUES)) {
          const filter = { ...withFollowed(same[0]!, some), since, limit: PAGE_EVENTS };
          this.#readings.push({ shape, pages: new PageReader(filter), pageCount: 0 });
          for (const value of some) asked.add(value);
        }
      }
    }
  }

  /** Goes on until nothing is left, or until the signal. A page that fails is asked for again. */
  read(reader: BacklogReader): Promise<void> {
    // An aborted reader may still be keeping its last page.
    this.#turn = this.#turn.then(() => this.#read(reader));
    return this.#turn;
  }

  async #read({ keep, leaveOut, relay, signal }: BacklogReader): Promise<void> {
    let pauseMs = FIRST_PAUSE_MS;
    const take = (events: readonly NostrEvent[]) => {
      for (const { created_at } of events) {
        this.#newestSecs = Math.max(this.#newestSecs, Math.min(created_at, nowSeconds()));
      }
      return keep(events);
    };
    while (!signal.aborted) {
      const [reading] = this.#readings;
      if (!reading) return;
      const others = () => this.#readings.filter((other) => other !== reading);
      const { pages } = reading;
      let answer: NostrEvent[] = [];
      const ask = async (filter: NostrFilter) => {
        answer = [];
        for await (const message of relay.req([filter], { signal, silentMs: SILENT_MS, cache: false })) {
          if (message[0] === 'EVENT') answer.push(message[2]);
          else if (message[0] === 'EOSE') return answer;
          else break;
          // A relay that never comes to an end has sent a page too.
          if (answer.length === filter.limit) return answer;
        }
        throw new RelaySubscriptionClosedError();
      };
      try {
        const hasMore = await pages.readPage(ask, take);
        const isTooLong = hasMore && ++reading.pageCount >= MAX_PAGES;
        if (isTooLong) await leaveOut(pages.filter, pages.untilSecs);
        if (isTooLong || !hasMore) this.#readings = others();
        pauseMs = FIRST_PAUSE_MS;
      } catch {
        await pages.takePart(answer, take);
        this.#readings = [...others(), reading];
        await sleep(pauseMs, signal);
        pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
      }
    }
  }
}

const ANYTHING = [''];
