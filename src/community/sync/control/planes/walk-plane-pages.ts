// Relays return the newest matching events without saying whether there are more. So a walk continues from the oldest
// second received, until nothing older is returned or its budget is used up.
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { collectUntilEose } from '#src/core/relay/relay-set-query.ts';
import { queryTimeoutMs } from '#src/core/relay/several-relays.ts';

export const PAGE_WRAPS = 500;
const MAX_WRAPS = 15_000;
const MAX_WRAPS_EXHAUSTIVE = 500_000;
/** More than relays return; each applies its own limit. */
const SECOND_WRAPS = 10_000;
/** How long a relay may stay silent. Hundreds of ban lists, for example, can take longer in all. */
const SILENT_MS = 25_000;

interface PlaneWalk {
  readonly relay: RelayClient;
  readonly url: string;
  readonly filter: NostrFilter;
  /** The relay's answer to the filter. */
  readonly firstPage: readonly NostrEvent[];
  readonly isExhaustive: boolean;
  /** Whether the rest isn't needed anymore. */
  readonly isOver?: (() => boolean) | undefined;
  /**
   * Another relay has returned everything down to this second, so a page without new events covers the rest down to
   * there.
   */
  readonly coveredDownTo?: number;
  readonly onWrap?: ((wrap: NostrEvent) => void) | undefined;
  /** Receives each wrap once. Resolves to `false` if none was new. */
  readonly onPage: (wraps: readonly NostrEvent[]) => Promise<boolean | undefined>;
}

export interface PlaneWalkResult {
  readonly total: number;
  readonly isTruncated: boolean;
  /** Timestamp of the oldest wrap, in seconds; infinite if there was none. */
  readonly oldest: number;
  /** The second at which the budget was used up. */
  readonly stoppedAt?: number;
}

/**
 * The size of the largest answer by relay, since some return less than requested. An answer up to half that size wasn't
 * truncated. For sizes in between, events with invalid signatures may have been removed.
 */
const largestPages = new Map<string, number>();

/**
 * `onWrap`: called for each wrap while the rest of the answer is still arriving. With it, the caller has to check the ids
 * of all wraps.
 */
export const askForWraps = (
  relay: RelayClient,
  filters: readonly NostrFilter[],
  onWrap?: (wrap: NostrEvent) => void,
): Promise<NostrEvent[]> => {
  const silentMs = SILENT_MS;
  if (!onWrap) return relay.queryStrict(filters, { silentMs });
  const signal = AbortSignal.timeout(queryTimeoutMs({ silentMs }));
  return collectUntilEose(relay, filters, { silentMs, signal, cache: false, checksIds: true }, onWrap);
};

export async function walkPlanePages(walk: PlaneWalk): Promise<PlaneWalkResult> {
  const intake = new PageIntake(walk.onPage);
  try {
    return await requestPages(walk, intake);
  } finally {
    await intake.hadNews;
  }
}

/** Processes one page after another. Meanwhile, the next one can be requested. */
class PageIntake {
  readonly #onPage: PlaneWalk['onPage'];
  readonly #known = new Set<string>();
  /** Whether the last page had new wraps. Resolves when it is processed. */
  hadNews = Promise.resolve(false);

  constructor(onPage: PlaneWalk['onPage']) {
    this.#onPage = onPage;
  }

  get total(): number {
    return this.#known.size;
  }

  /** Resolves when the pages before it are processed. */
  async take(page: readonly NostrEvent[]): Promise<void> {
    await this.hadNews;
    this.hadNews = this.#process(page);
    this.hadNews.catch(() => {}); // Everybody who waits for it gets the error.
  }

  async #process(page: readonly NostrEvent[]): Promise<boolean> {
    const added = page.filter(({ id }) => !this.#known.has(id));
    for (const { id } of added) this.#known.add(id);
    return added.length > 0 && (await this.#onPage(added)) !== false;
  }
}

async function requestPages(
  { coveredDownTo = Infinity, filter, firstPage, isExhaustive, isOver, onWrap, relay, url }: PlaneWalk,
  intake: PageIntake,
): Promise<PlaneWalkResult> {
  const budget = isExhaustive ? MAX_WRAPS_EXHAUSTIVE : MAX_WRAPS;
  const ask = async (bounds: NostrFilter & { readonly until: number }) => {
    const answer = await askForWraps(relay, [{ ...filter, ...bounds }], onWrap);
    const page = answer.filter(
      ({ created_at, kind }) => (filter.kinds?.includes(kind) ?? true) && created_at <= bounds.until,
    );
    await intake.take(page);
    return page;
  };

  await intake.take(firstPage);
  let isUnproven = false;
  let until = oldestOf(firstPage);
  let mayHaveMore = isCutOff(url, firstPage.length, isExhaustive);
  while (mayHaveMore) {
    if (isOver?.()) return { total: intake.total, isTruncated: true, oldest: until, stoppedAt: until };
    if (coveredDownTo < until && !(await intake.hadNews)) until = coveredDownTo;
    if (intake.total >= budget) {
      syncLog('sweep', isExhaustive ? `${url}: exhaustive read hit its ${budget}-event ceiling` : budgetText(url));
      return { total: intake.total, isTruncated: true, oldest: until, stoppedAt: until };
    }
    const page = await ask({ until });
    const oldest = oldestOf(page);
    mayHaveMore = isCutOff(url, page.length, isExhaustive);
    if (oldest < until) {
      until = oldest;
    } else if (page.length >= PAGE_WRAPS) {
      // All wraps of the page have the same timestamp. The rest of that second needs a separate request.
      const { length } = await ask({ since: until, until, limit: SECOND_WRAPS });
      if (length <= PAGE_WRAPS || mayBeCutOff(length)) {
        syncLog('sweep', `${url}: cannot prove second ${until} was read whole (${length} served)`);
        isUnproven = true;
      }
      until--;
    } else {
      // Some relays limit their answers to less than a page. If one stopped within this second, it has older wraps.
      const isFull = page.length === largestPages.get(url);
      const older = isFull ? await ask({ until: until - 1 }) : [];
      if (older.length === 0) break;
      syncLog('sweep', `${url}: gives no more than ${page.length} of second ${until}`);
      isUnproven = true;
      until = oldestOf(older);
      mayHaveMore = isCutOff(url, older.length, isExhaustive);
    }
  }
  return { total: intake.total, isTruncated: isUnproven, oldest: until };
}

/** Relays that limit their answers use round numbers. */
export const mayBeCutOff = (length: number): boolean => length % 50 === 0;

const budgetText = (url: string): string =>
  `${url}: hit the ${MAX_WRAPS}-event sweep budget; older plane left for a later round`;

const oldestOf = (wraps: readonly NostrEvent[]): number =>
  wraps.reduce((oldest, { created_at }) => Math.min(oldest, created_at), Number.POSITIVE_INFINITY);

function isCutOff(url: string, length: number, isExhaustive: boolean): boolean {
  const largest = largestPages.get(url) ?? 0;
  largestPages.set(url, Math.max(largest, length));
  return length > 0 && (isExhaustive || length * 2 >= Math.min(largest, PAGE_WRAPS));
}
