import { chunksOf } from '../chunks-of.ts';
import { nowSeconds, sleep } from '../clock.ts';
import { RelaySubscriptionClosedError } from '../contracts/errors.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { groupBy } from '../group-by.ts';
import { totalLimit, wasAskedFor } from '../relay/filter-limit.ts';
import { LEAST_PAGE, MAX_PAGES, PageReader } from '../relay/read-in-pages.ts';
import { followedIn, shapeOf, withFollowed } from './followed-in-filter.ts';

/** The limit of one request, divided among its filters. Relays may send less, but most apply their limit per filter. */
const PAGE_EVENTS = 1_000;
const MAX_FILTERS = 10;
const SILENT_MS = 20_000;
const FIRST_PAUSE_MS = 1_000;
/** Relays with a rate limit accept the next request within seconds. */
const LONGEST_PAUSE_MS = 10_000;
/** Relays accept messages of about 60,000 characters, and each public key takes up 67 with its quotes and comma. */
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
  /** Called when there are too many pages: events as old as `untilSecs` or older are skipped. */
  readonly leaveOut: (filter: NostrFilter, untilSecs: number) => Promise<void>;
  /** Called with the streams that the relay has hidden from the reader. */
  readonly onHidden: (pubkeys: readonly string[]) => void;
}

/**
 * Stored events that a relay has left out of its answers. Relays apply limits of their own without saying so, hence
 * everything is read in pages. What has been read stays read when the connection or the requested filters change.
 */
export class Backlog {
  /** By shape, the values that have been requested. */
  readonly #asked = new Map<string, Set<string>>();
  #readings: Reading[] = [];
  #startSecs = 0;
  #newestSecs = 0;
  #turn: Promise<void> = Promise.resolve();
  /** The number of events in the longest answer so far. */
  #fullest = LEAST_PAGE;
  #asksAlone = false;
  /** Readings without events in the last answer, perhaps because others filled it. They skip one request. */
  #crowdedOut: readonly Reading[] = [];
  /** The value of `WireMemory.losses` at the start. Once that has grown, events are missing and must be read again. */
  readonly lossesBefore: number;

  constructor(lossesBefore: number) {
    this.lossesBefore = lossesBefore;
  }

  get isEmpty(): boolean {
    return this.#readings.length === 0;
  }

  /** Unix seconds: everything that the relay stored up to this time is read. */
  get startSecs(): number {
    return this.#startSecs;
  }

  /** The timestamp of the newest received event; 0 if there was none. */
  get newestSecs(): number {
    return this.#newestSecs;
  }

  /** Replaces the requested filters. Filters of the same shape are read as one. */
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
          const filter = { ...withFollowed(same[0]!, some), since };
          this.#readings.push({ shape, pages: new PageReader(filter), pageCount: 0 });
          for (const value of some) asked.add(value);
        }
      }
    }
  }

  /** These streams were hidden so far, so they are read again if they are wanted. */
  forget(pubkeys: ReadonlySet<string>): void {
    for (const asked of this.#asked.values()) for (const pubkey of pubkeys) asked.delete(pubkey);
  }

  /** Reads until nothing is left or the signal aborts. Failed pages are requested again. */
  read(reader: BacklogReader): Promise<void> {
    // An aborted reader may still be storing its last page.
    this.#turn = this.#turn.then(() => this.#read(reader));
    return this.#turn;
  }

  async #read({ keep, leaveOut, onHidden, relay, signal }: BacklogReader): Promise<void> {
    /** The events of the last page are stored while the next one is requested. */
    let storing: Promise<void>[] = [];
    const take = (events: readonly NostrEvent[]) => {
      for (const { created_at } of events) {
        this.#newestSecs = Math.max(this.#newestSecs, Math.min(created_at, nowSeconds()));
      }
      storing.push(keep(events));
    };
    const ask = async (filters: readonly NostrFilter[], answer: NostrEvent[]) => {
      // This request goes first, because other parts of the app request the same events one by one.
      const options = { signal, silentMs: SILENT_MS, turn: 'first', cache: false } as const;
      for await (const message of relay.req(filters, options)) {
        if (message[0] === 'EVENT') answer.push(message[2]);
        else if (message[0] === 'EOSE') {
          if (message[2]) onHidden(message[2]);
          return answer;
        } else break;
        // Some relays never end their answer. It counts as complete when the requested limit is reached.
        if (answer.length === totalLimit(filters)) return answer;
      }
      throw new RelaySubscriptionClosedError();
    };
    /** Rejects when the relay hasn't sent the whole page. */
    const readPage = async (asked: readonly Reading[]) => {
      const limit = Math.floor(PAGE_EVENTS / asked.length);
      const requests = asked.map(({ pages }) => pages.nextRequest(limit));
      const answer: NostrEvent[] = [];
      const answerTo = (request: NostrFilter) => answer.filter((event) => wasAskedFor(event, [request]));
      try {
        await ask(requests, answer);
      } catch (error) {
        await Promise.all(asked.map(({ pages }, at) => pages.takePart(answerTo(requests[at]!), take)));
        throw error;
      }
      // Some relays apply one limit to all filters of a request together, so some filters may get no events.
      const isCrowded = asked.length > 1 && answer.length >= this.#fullest;
      this.#fullest = Math.max(this.#fullest, answer.length);
      const answered = asked.filter(({ pages }, at) => !isCrowded || pages.hasNews(answerTo(requests[at]!)));
      this.#asksAlone = answered.length === 0;
      this.#crowdedOut = asked.filter((reading) => !answered.includes(reading));
      const takePage = async (reading: Reading) => {
        const { pages } = reading;
        const request = requests[asked.indexOf(reading)]!;
        const hasMore = await pages.takePage(request, answerTo(request), (filter) => ask([filter], []), take);
        const isTooLong = hasMore && ++reading.pageCount >= MAX_PAGES;
        if (isTooLong) await leaveOut(pages.filter, pages.untilSecs);
        if (isTooLong || !hasMore) this.#readings = this.#readings.filter((other) => other !== reading);
      };
      await Promise.all(answered.map(takePage));
    };

    let pauseMs = FIRST_PAUSE_MS;
    while (!signal.aborted && !this.isEmpty) {
      const asked = this.#nextReadings();
      const stored = Promise.all(storing);
      storing = [];
      try {
        await readPage(asked);
        pauseMs = FIRST_PAUSE_MS;
      } catch {
        await sleep(pauseMs, signal);
        pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
      }
      // Readings that weren't part of this request come first in the next one.
      const wasAsked = (reading: Reading) => Number(asked.includes(reading));
      this.#readings = this.#readings.toSorted((a, b) => wasAsked(a) - wasAsked(b));
      await stored;
    }
    await Promise.all(storing);
  }

  /** The first readings, as many as a relay accepts in one request. */
  #nextReadings(): readonly Reading[] {
    const others = this.#readings.filter((reading) => !this.#crowdedOut.includes(reading));
    const ready = others.length > 0 ? others : this.#readings;
    let valueCount = 0;
    return (this.#asksAlone ? ready : this.#useAllFilters(ready))
      .slice(0, this.#asksAlone ? 1 : MAX_FILTERS)
      .filter(({ pages }, at) => {
        valueCount += followedIn(pages.filter)?.length ?? 1;
        return at === 0 || valueCount <= MAX_VALUES;
      });
  }

  /** Most relays limit the events per filter. So when there are fewer readings than filters, they are split. */
  #useAllFilters(readings: readonly Reading[]): readonly Reading[] {
    const split = [...readings];
    while (split.length < MAX_FILTERS) {
      const sizes = split.map(({ pages }) => followedIn(pages.filter)?.length ?? 1);
      const size = Math.max(...sizes);
      if (size < 2) break;
      const [widest] = split.splice(sizes.indexOf(size), 1) as [Reading];
      const { filter } = widest.pages;
      for (const half of chunksOf(followedIn(filter)!, Math.ceil(size / 2))) {
        split.push({ ...widest, pages: widest.pages.narrowed(withFollowed(filter, half)) });
      }
    }
    this.#readings = [...split, ...this.#readings.filter((reading) => !readings.includes(reading))];
    return split;
  }
}

const ANYTHING = [''];
