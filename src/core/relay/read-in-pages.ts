import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient } from '../contracts/relay.ts';
import { collectUntilEose } from './relay-set-query.ts';

/** Whoever made up events without end would keep us for ever. */
const MAX_PAGES = 200;
const PAGE_TIMEOUT_MS = 8_000;
/** No relay stops after fewer. */
const LEAST_PAGE = 10;
/** More than relays send; each stops at its own limit. */
const SECOND_EVENTS = 10_000;

/** Sends one request. Fails when the relay doesn't answer it to the end. */
type AskRelay = (filter: NostrFilter) => Promise<readonly NostrEvent[]>;

export interface PagedReading {
  readonly filter: NostrFilter;
  readonly maxPages?: number;
  /** Hears of each event once. What it keeps in a page is there when the next one is asked for. */
  readonly onPage: (events: readonly NostrEvent[]) => unknown;
}

/** Waits some seconds for each answer. */
export const askWithin =
  (relay: Pick<RelayClient, 'req'>, signal?: AbortSignal): AskRelay =>
  (filter) => {
    const limits = [AbortSignal.timeout(PAGE_TIMEOUT_MS), ...(signal ? [signal] : [])];
    return collectUntilEose(relay, [filter], { signal: AbortSignal.any(limits) });
  };

/**
 * Reads all that a relay has. It gives fewer events at a time than it was asked for, and doesn't say so: only a page that
 * brings nothing new is the last. Fails when the relay doesn't answer to the end; what has come until then was handed on.
 */
export async function readInPages(
  ask: AskRelay,
  { filter, maxPages = MAX_PAGES, onPage }: PagedReading,
): Promise<void> {
  let until = filter.until ?? Infinity;
  let fullest = LEAST_PAGE;
  /** Those of the second at which the next page begins. */
  let known = new Set<string>();
  for (let page = 0; page < maxPages; page++) {
    const sent = await ask(until === Infinity ? filter : { ...filter, until });
    const events = sent.filter(({ created_at }) => created_at <= until);
    const fresh = events.filter(({ id }) => !known.has(id));
    if (fresh.length > 0) await onPage(fresh);
    // With room for more it would have sent more.
    if (events.length === 0 || (fresh.length === 0 && events.length < fullest)) return;
    fullest = Math.max(fullest, events.length);
    const oldest = events.reduce((secs, { created_at }) => Math.min(secs, created_at), Infinity);
    if (fresh.length > 0) {
      // More may stand in the oldest second.
      if (oldest < until) known = new Set();
      for (const { created_at, id } of events) if (created_at === oldest) known.add(id);
      until = oldest;
      continue;
    }
    // One second fills whole pages, and the rest of it comes only to whoever asks for more at once.
    const second = await ask({ ...filter, since: oldest, until: oldest, limit: SECOND_EVENTS });
    const rest = second.filter(({ created_at, id }) => created_at === oldest && !known.has(id));
    if (rest.length > 0) await onPage(rest);
    until = oldest - 1;
  }
}
