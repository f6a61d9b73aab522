// Reads messages encrypted for one recipient: reports and applications for staff, and answers for applicants. Anyone
// can write there, so the newest wraps may all be junk. Each read therefore continues behind them, and the next one
// resumes there.
import { chunksOf } from '#src/core/chunks-of.ts';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool, RequestTurn } from '#src/core/contracts/relay.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { type GuestbookCursor, nextGuestbookCursor, planGuestbookPass } from '../control/planes/guestbook-cursor.ts';
import { mayBeCutOff, PAGE_WRAPS, walkPlanePages } from '../control/planes/walk-plane-pages.ts';

/** Relays reject requests with many more filters. */
const FILTERS_AT_ONCE = 10;
const TIMEOUT_MS = 8_000;
const SHORTEST_PAGE = 50;
/** Then returns what has been found so far. */
const READ_MS = 10_000;

export const NO_ANSWER = 'no relay has answered';

export interface MailSearch {
  readonly relays: readonly string[];
  /** The recipients. Messages for the first one are read first. */
  readonly readers: readonly Pubkey[];
  /** Kind of the messages inside the wraps. */
  readonly kind: number;
  readonly signal?: AbortSignal | undefined;
  /** Time-out per request. */
  readonly timeoutMs?: number | undefined;
  /** Priority of the first request to each relay. */
  readonly turn?: RequestTurn;
  /** Everything older has been read before, in seconds. */
  readonly since?: number;
  /** Awaited before a relay is queried. */
  readonly beforeRelay?: (relay: RelayUrl) => Promise<unknown>;
  /** Decrypts and stores wraps, one page after another. If it rejects, the wraps are requested again. */
  readonly take: (wraps: readonly NostrEvent[], reader: Pubkey) => Promise<void>;
  /**
   * Stores how far each relay has been read. Must live as long as the data stored by `take`. A different `purpose`
   * starts over.
   */
  readonly memo: Map<string, unknown>;
  readonly purpose: string;
}

/**
 * - `whole`: everything up to now was read from every relay.
 * - `unfinished`: a relay has more, which the next read requests.
 * - `failed`: a relay didn't answer completely, or `take` rejected.
 */
type MailOutcome = 'whole' | 'unfinished' | 'failed';

/** Rejects if no relay answered. */
export async function readMail(pool: Pick<RelayPool, 'relay'>, search: MailSearch): Promise<MailOutcome> {
  // Relays send the same wraps concurrently. Processing them sequentially opens each only once.
  let turn: Promise<unknown> = Promise.resolve();
  const take = (wraps: readonly NostrEvent[], reader: Pubkey) => {
    const taking = turn.then(() => search.take(wraps, reader));
    turn = taking;
    return taking;
  };
  const outcomes = await Promise.all(
    normalizeRelayList(search.relays).map((url) => readRelay(pool.relay(url), { ...search, take, url })),
  );
  if (outcomes.every((outcome) => outcome === 'silent')) throw new Error(NO_ANSWER);
  if (outcomes.includes('unfinished')) return 'unfinished';
  return outcomes.every((outcome) => outcome === 'whole') ? 'whole' : 'failed';
}

interface RelaySearch extends MailSearch {
  readonly url: RelayUrl;
}

async function readRelay(relay: RelayClient, search: RelaySearch): Promise<MailOutcome | 'silent'> {
  const { beforeRelay, readers, signal, timeoutMs = TIMEOUT_MS, turn, url } = search;
  const ask = (filters: readonly NostrFilter[]) => relay.queryStrict(filters, { signal, timeoutMs, turn });
  let hasAnswered = false;
  let hasMore = false;
  try {
    await abortable(Promise.resolve(beforeRelay?.(url)), signal);
    const endMs = steadyMs() + READ_MS;
    for (const some of chunksOf(readers, FILTERS_AT_ONCE)) {
      const plans = some.map((reader) => planRead(search, reader));
      const answer = await ask(plans.map(({ filter }) => filter));
      hasAnswered = true;
      // If the answer may be truncated, query each recipient separately, so that junk for one can't hide messages for
      // another.
      const isCrowded = some.length > 1 && answer.length > 0 && mayBeCutOff(answer.length);
      for (const plan of plans) {
        const firstPage = isCrowded ? await ask([plan.filter]) : answer.filter((wrap) => isFor(wrap, plan.reader));
        hasMore = (await readOn(relay, search, { ...plan, endMs, firstPage })) || hasMore;
      }
    }
  } catch {
    // What was read counts. The next read requests the rest.
    return hasAnswered ? 'failed' : 'silent';
  }
  if (!hasAnswered) return 'silent';
  return hasMore ? 'unfinished' : 'whole';
}

type ReadPlan = ReturnType<typeof planRead>;

function planRead({ kind, memo, purpose, since: readSince = 0, url }: RelaySearch, reader: Pubkey) {
  const name = `${purpose} of ${reader} on ${url}`;
  const cursor = memo.get(name) as GuestbookCursor | undefined;
  const pass = planGuestbookPass(cursor, nowSeconds());
  // Wraps are backdated randomly.
  const since = Math.max(readSince, pass.since - GIFT_WRAP_JITTER_SECS);
  const filter: NostrFilter = {
    kinds: [GIFT_WRAP_KIND],
    '#p': [reader],
    '#k': [String(kind)],
    limit: PAGE_WRAPS,
    ...(since > 0 && { since }),
    ...(pass.until && { until: pass.until }),
  };
  return { name, reader, cursor, pass, filter };
}

interface BegunRead extends ReadPlan {
  /** The relay's answer to the filter. */
  readonly firstPage: readonly NostrEvent[];
  /** In `steadyMs`. */
  readonly endMs: number;
}

/** Processes the answer and everything older. Resolves to whether there is more: older wraps, or newer ones. */
async function readOn(
  relay: RelayClient,
  { memo, signal, take, url }: RelaySearch,
  { cursor, endMs, filter, firstPage, name, pass, reader }: BegunRead,
): Promise<boolean> {
  if (firstPage.length === 0) {
    // The relay may have answered before the login was complete, so an interrupted read starts over.
    if (pass.until) memo.delete(name);
    return pass.until !== undefined;
  }
  let oldest = Infinity;
  let isLate = false;
  const onPage = async (wraps: readonly NostrEvent[]) => {
    signal?.throwIfAborted();
    await take(wraps, reader);
    oldest = wraps.reduce((least, { created_at }) => Math.min(least, created_at), oldest);
    isLate = steadyMs() > endMs;
    if (isLate) throw new Error('the rest has to wait');
    return true;
  };
  // No relay limits its answers to so few, so this was everything. Most reads need only one request.
  const walk: Promise<{ readonly stoppedAt?: number }> =
    firstPage.length < SHORTEST_PAGE
      ? take(firstPage, reader).then(() => ({}))
      : walkPlanePages({ relay, url, filter, firstPage, isExhaustive: false, onPage });
  const stoppedAt = await abortable(walk, signal).then(
    (result) => result.stoppedAt,
    (error: unknown) => {
      if (!isLate) throw error;
      return oldest;
    },
  );
  memo.set(name, nextGuestbookCursor(cursor, pass, stoppedAt));
  return pass.until !== undefined || stoppedAt !== undefined;
}

const isFor = ({ tags }: NostrEvent, reader: Pubkey): boolean =>
  tags.some(([name, value]) => name === 'p' && value === reader);
