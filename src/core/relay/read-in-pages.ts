import { chunksOf } from '../chunks-of.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { collectUntilEose } from './relay-set-query.ts';

/** Without a limit, a relay that invents events could keep us reading forever. */
export const MAX_PAGES = 200;
const PAGE_TIMEOUT_MS = 8_000;
/** No relay sends smaller pages than this unless it has no more events. */
export const LEAST_PAGE = 10;
/** More than any relay sends: each one applies its own limit. */
const SECOND_EVENTS = 10_000;

/** Sends one request. Rejects when the relay doesn't answer it completely. */
type AskRelay = (filter: NostrFilter) => Promise<readonly NostrEvent[]>;
/** Gets each event once. The next page is requested after the returned promise has resolved. */
type TakePage = (events: readonly NostrEvent[]) => unknown;

export interface PagedReading {
  readonly filter: NostrFilter;
  readonly maxPages?: number;
  readonly onPage: TakePage;
}

/** Waits some seconds for each answer. */
export const askWithin =
  (relay: Pick<RelayClient, 'req'>, signal?: AbortSignal): AskRelay =>
  (filter) => {
    const limits = [AbortSignal.timeout(PAGE_TIMEOUT_MS), ...(signal ? [signal] : [])];
    return collectUntilEose(relay, [filter], { signal: AbortSignal.any(limits) });
  };

/**
 * Reads everything that a relay has. Relays silently send fewer events than requested, so only a page without new
 * events is the last one. Rejects when the relay doesn't answer completely; what came until then was passed to
 * `onPage`.
 */
export async function readInPages(
  ask: AskRelay,
  { filter, maxPages = MAX_PAGES, onPage }: PagedReading,
): Promise<void> {
  const reader = new PageReader(filter);
  for (let page = 0; page < maxPages; page++) if (!(await reader.readPage(ask, onPage))) return;
}

/** Like `readInPages`, but one page per call, so that a failed page can be requested again. */
export class PageReader {
  readonly filter: NostrFilter;
  #untilSecs: number;
  #fullest = LEAST_PAGE;
  /** The known ids of the second with which the next page begins. */
  #known = new Set<string>();

  constructor(filter: NostrFilter) {
    this.filter = filter;
    this.#untilSecs = filter.until ?? Infinity;
  }

  /** Everything newer has been read. */
  get untilSecs(): number {
    return this.#untilSecs;
  }

  /** Continues from here with a narrower filter. */
  narrowed(filter: NostrFilter): PageReader {
    const reader = new PageReader(filter);
    reader.#untilSecs = this.#untilSecs;
    reader.#fullest = this.#fullest;
    reader.#known = new Set(this.#known);
    return reader;
  }

  /** Resolves to whether there may be more. */
  async readPage(ask: AskRelay, onPage: TakePage): Promise<boolean> {
    const request = this.nextRequest();
    return this.takePage(request, await ask(request), ask, onPage);
  }

  nextRequest(limit = this.filter.limit): NostrFilter {
    return { ...this.filter, ...(limit && { limit }), ...(this.#untilSecs < Infinity && { until: this.#untilSecs }) };
  }

  hasNews(events: readonly NostrEvent[]): boolean {
    return events.some(({ id }) => !this.#known.has(id));
  }

  /** Takes the answer to the next request, and resolves to whether there may be more. */
  async takePage(
    { limit = Infinity, until = Infinity }: NostrFilter,
    sent: readonly NostrEvent[],
    ask: AskRelay,
    onPage: TakePage,
  ): Promise<boolean> {
    const events = sent.filter(({ created_at }) => created_at <= until);
    if (await this.#take(events, onPage)) {
      this.#fullest = Math.max(this.#fullest, events.length);
      return true;
    }
    // The answer had room for more events, so the relay has no more.
    if (events.length < Math.min(this.#fullest, limit)) return false;
    // A full page of known events: more events have this timestamp than fit into it. Only a larger limit gets the rest.
    const second = await this.#readSecond(ask, { ...this.filter, since: until, until, limit: SECOND_EVENTS });
    const rest = second.filter(({ created_at, id }) => created_at === until && !this.#known.has(id));
    if (rest.length > 0) await onPage(rest);
    this.#untilSecs = until - 1;
    return true;
  }

  /**
   * Uses what came of an answer before it was interrupted. Relays send the newest events first, so the next page can
   * begin where it ended.
   */
  async takePart(events: readonly NostrEvent[], onPage: TakePage): Promise<void> {
    const isInOrder = events.every(
      ({ created_at }, at) => created_at <= (events[at - 1]?.created_at ?? this.#untilSecs),
    );
    if (isInOrder) await this.#take(events, onPage);
  }

  /** Resolves to whether there was anything new. */
  async #take(events: readonly NostrEvent[], onPage: TakePage): Promise<boolean> {
    const fresh = events.filter(({ id }) => !this.#known.has(id));
    if (fresh.length === 0) return false;
    await onPage(fresh);
    const oldest = events.reduce((secs, { created_at }) => Math.min(secs, created_at), Infinity);
    // The next page begins with the oldest second again, because it may contain more events.
    if (oldest < this.#untilSecs) this.#known = new Set();
    for (const { created_at, id } of events) if (created_at === oldest) this.#known.add(id);
    this.#untilSecs = oldest;
    return true;
  }

  /** If the answer is still full, requests the authors in two halves, which leaves more room for each. */
  async #readSecond(ask: AskRelay, filter: NostrFilter): Promise<readonly NostrEvent[]> {
    const events = await ask(filter);
    const { authors = [] } = filter;
    if (events.length < this.#fullest || authors.length < 2) return events;
    const halves = chunksOf(authors, Math.ceil(authors.length / 2));
    const answers: NostrEvent[] = [];
    for (const half of halves) answers.push(...(await this.#readSecond(ask, { ...filter, authors: half })));
    return answers;
  }
}
