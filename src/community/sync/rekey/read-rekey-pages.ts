// Announcements of new keys can have a thousand parts of 60 KB, which take minutes on a slow connection. So the
// time-out applies to silence rather than the total time, and each page is stored.
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { type CollectOptions, collectUntilEose } from '#src/core/relay/relay-set-query.ts';

export const REKEY_PAGE = 50;

const LARGEST_PAGE = 500;
/** The length of a page of announcements in a large community. */
const PAGE_CHARS = 3_000_000;
const SILENT_MS = 15_000;
const MAX_PAGES = 40;
const SECOND_LIMIT = 5_000;

type Client = Pick<RelayClient, 'req'>;

type PageOptions = Pick<CollectOptions, 'onHidden'> & { readonly signal: AbortSignal | undefined };

export interface RekeyWalk extends PageOptions {
  readonly relay: Client;
  /** Its limit applies to the first page. */
  readonly filter: NostrFilter;
  readonly firstPage: readonly NostrEvent[];
  /** Receives each page and the timestamp of its oldest event. Resolves to whether any of it was new to the device. */
  readonly onPage: (events: readonly NostrEvent[], oldest: number) => Promise<boolean>;
  /** Whether to stop at a page without new events, because everything older has already been read. */
  readonly stopsAtKnown: boolean;
}

/** Resolves to whether everything matching the filter has been read. A rotation with a missing part is useless. */
export async function walkRekeyPages(walk: RekeyWalk): Promise<boolean> {
  const { filter, firstPage, onPage, relay, stopsAtKnown } = walk;
  const take = async (events: readonly NostrEvent[]) => events.length > 0 && onPage(events, oldestOf(events));
  const ask = async (
    bounds: NostrFilter & { readonly until: number; readonly limit: number },
  ): Promise<NostrEvent[]> => {
    const events = await readRekeyPage(relay, [{ ...filter, ...bounds }], walk);
    return events.filter(
      ({ created_at, kind, pubkey }) =>
        created_at <= bounds.until &&
        (filter.kinds?.includes(kind) ?? true) &&
        (filter.authors?.includes(pubkey) ?? true),
    );
  };

  const hasNews = await take(firstPage);
  if (firstPage.length < (filter.limit ?? REKEY_PAGE) || (stopsAtKnown && !hasNews)) return true;
  let until = oldestOf(firstPage);
  let limit = nextLimit(firstPage);
  let isProven = true;
  try {
    for (let page = 0; page < MAX_PAGES; page++) {
      const events = await ask({ until, limit });
      const isNew = await take(events);
      if (events.length < REKEY_PAGE || (stopsAtKnown && !isNew)) return isProven;
      limit = nextLimit(events);
      const oldest = oldestOf(events);
      if (oldest < until) {
        until = oldest;
        continue;
      }
      // More than one page with the same timestamp: read that second separately.
      const second = await ask({ since: until, until, limit: SECOND_LIMIT });
      await take(second);
      if (second.length <= REKEY_PAGE || second.length >= SECOND_LIMIT) isProven = false;
      until--;
      if (until < (filter.since ?? 0)) return isProven;
    }
  } catch {
    // What was read counts. The rest is requested again.
  }
  return false;
}

/**
 * People who were locked out can hide an announcement behind hundreds of short events, and relays allow few requests. So
 * pages have more events if these are short.
 */
function nextLimit(events: readonly NostrEvent[]): number {
  const chars = events.reduce((sum, { content }) => sum + content.length, 1);
  return Math.max(REKEY_PAGE, Math.min(LARGEST_PAGE, Math.floor((PAGE_CHARS * events.length) / chars)));
}

/** Reads one page. Rejects if the relay falls silent before it is complete. */
export const readRekeyPage = (
  relay: Client,
  filters: readonly NostrFilter[],
  { onHidden, signal }: PageOptions,
): Promise<NostrEvent[]> => collectUntilEose(relay, filters, { signal, silentMs: SILENT_MS, onHidden });

const oldestOf = (events: readonly NostrEvent[]): number =>
  events.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Number.POSITIVE_INFINITY);
