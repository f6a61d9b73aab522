import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';

export const REKEY_PAGE = 50;
export const REKEY_TIMEOUT_MS = 8_000;

const MAX_PAGES = 40;
const SECOND_LIMIT = 5_000;

export interface RekeyPages {
  readonly events: readonly NostrEvent[];
  /** Nothing below the first page was left out. */
  readonly complete: boolean;
}

/** All that a relay holds for a filter whose first page is there already. A rotation with a part missing is none. */
export async function readRekeyPagesWhole(
  relay: Pick<RelayClient, 'queryStrict'>,
  filter: NostrFilter,
  firstPage: readonly NostrEvent[],
  signal?: AbortSignal,
): Promise<RekeyPages> {
  const found = new Map(firstPage.map((event) => [event.id, event]));
  const query = async (change: NostrFilter, until: number): Promise<NostrEvent[]> => {
    const events = await relay.queryStrict([{ ...filter, ...change }], { signal, timeoutMs: REKEY_TIMEOUT_MS });
    const asked = events.filter(
      ({ created_at, kind, pubkey }) =>
        created_at <= until && (filter.kinds?.includes(kind) ?? true) && (filter.authors?.includes(pubkey) ?? true),
    );
    for (const event of asked) found.set(event.id, event);
    return asked;
  };
  const result = (complete: boolean) => ({ events: [...found.values()], complete });

  if (firstPage.length < REKEY_PAGE) return result(true);
  let until = oldestOf(firstPage);
  let isComplete = true;
  try {
    for (let page = 0; page < MAX_PAGES; page++) {
      const events = await query({ until }, until);
      const oldest = oldestOf(events);
      if (events.length < REKEY_PAGE) return result(isComplete);
      if (oldest < until) {
        until = oldest;
        continue;
      }
      // More than a page in one second: it is read by itself.
      const { length: count } = await query({ since: until, until, limit: SECOND_LIMIT }, until);
      if (count <= REKEY_PAGE || count >= SECOND_LIMIT) isComplete = false;
      until--;
      if (until < (filter.since ?? 0)) return result(isComplete);
    }
  } catch {
    // What was read counts; the rest is asked for again.
  }
  return result(false);
}

const oldestOf = (events: readonly NostrEvent[]): number =>
  events.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Number.POSITIVE_INFINITY);
