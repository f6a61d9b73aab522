// What people have sealed for one reader: reports and applications for the staff, answers for those who apply. Anybody can
// write there, so the newest wraps may all be junk. A look reads on behind it, and the next one goes on from there.
import { chunksOf } from '#src/core/chunks-of.ts';
import { nowSeconds, steadyMs } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayClient, RelayPool } from '#src/core/contracts/relay.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { abortable } from '#src/core/relay/abortable.ts';
import { type GuestbookCursor, nextGuestbookCursor, planGuestbookPass } from '../control/planes/guestbook-cursor.ts';
import { mayBeCutOff, PAGE_WRAPS, walkPlanePages } from '../control/planes/walk-plane-pages.ts';

/** Relays refuse requests with many more. */
const FILTERS_AT_ONCE = 10;
const TIMEOUT_MS = 8_000;
const SHORTEST_PAGE = 50;
/** Whoever looks sees what was found by then. */
const LOOK_MS = 10_000;

export const NO_ANSWER = 'no relay has answered';

export interface MailSearch {
  readonly relays: readonly string[];
  /** Whose mail it is. That of the first one is read first. */
  readonly readers: readonly Pubkey[];
  /** Of the messages in the wraps. */
  readonly kind: number;
  readonly signal?: AbortSignal | undefined;
  /** How long a relay may be silent. */
  readonly timeoutMs?: number | undefined;
  /** Waited for before a relay is asked. */
  readonly beforeRelay?: (relay: RelayUrl) => Promise<unknown>;
  /** Opens wraps and keeps what is in them, one page after the other. What it fails at comes again. */
  readonly take: (wraps: readonly NostrEvent[], reader: Pubkey) => Promise<void>;
  /** Keeps how far each relay was read, for as long as what `take` has kept. Another `purpose` begins anew. */
  readonly memo: Map<string, unknown>;
  readonly purpose: string;
}

/** Fails when no relay has answered. */
export async function readMail(pool: Pick<RelayPool, 'relay'>, search: MailSearch): Promise<void> {
  // Relays send the same wraps side by side, and each is opened once.
  let turn: Promise<unknown> = Promise.resolve();
  const take = (wraps: readonly NostrEvent[], reader: Pubkey) => {
    const taking = turn.then(() => search.take(wraps, reader));
    turn = taking;
    return taking;
  };
  const answers = await Promise.all(
    normalizeRelayList(search.relays).map((url) => readRelay(pool.relay(url), { ...search, take, url })),
  );
  if (!answers.includes(true)) throw new Error(NO_ANSWER);
}

interface RelaySearch extends MailSearch {
  readonly url: RelayUrl;
}

/** Resolves to whether the relay has answered. */
async function readRelay(relay: RelayClient, search: RelaySearch): Promise<boolean> {
  const { beforeRelay, readers, signal, timeoutMs = TIMEOUT_MS, url } = search;
  const ask = (filters: readonly NostrFilter[]) => relay.queryStrict(filters, { signal, timeoutMs });
  let hasAnswered = false;
  try {
    await abortable(Promise.resolve(beforeRelay?.(url)), signal);
    const endMs = steadyMs() + LOOK_MS;
    for (const some of chunksOf(readers, FILTERS_AT_ONCE)) {
      const plans = some.map((reader) => planRead(search, reader));
      const answer = await ask(plans.map(({ filter }) => filter));
      hasAnswered = true;
      // Nobody can hide what one reader gets behind what another one does.
      const isCrowded = some.length > 1 && answer.length > 0 && mayBeCutOff(answer.length);
      for (const plan of plans) {
        const firstPage = isCrowded ? await ask([plan.filter]) : answer.filter((wrap) => isFor(wrap, plan.reader));
        await readOn(relay, search, { ...plan, endMs, firstPage });
      }
    }
  } catch {
    // What was taken counts. The rest comes at the next look.
  }
  return hasAnswered;
}

type ReadPlan = ReturnType<typeof planRead>;

function planRead({ kind, memo, purpose, url }: RelaySearch, reader: Pubkey) {
  const name = `${purpose} of ${reader} on ${url}`;
  const cursor = memo.get(name) as GuestbookCursor | undefined;
  const pass = planGuestbookPass(cursor, nowSeconds());
  // Wraps are dated back.
  const since = pass.since - GIFT_WRAP_JITTER_SECS;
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
  /** The answer to the filter. */
  readonly firstPage: readonly NostrEvent[];
  /** By the steady clock. */
  readonly endMs: number;
}

/** Takes the answer, and what lies behind it. */
async function readOn(
  relay: RelayClient,
  { memo, signal, take, url }: RelaySearch,
  { cursor, endMs, filter, firstPage, name, pass, reader }: BegunRead,
): Promise<void> {
  if (firstPage.length === 0) {
    // It may have come before the relay knew who asks. A look that was cut short begins anew.
    if (pass.until) memo.delete(name);
    return;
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
  // No relay stops so early, and most mail is read with one request.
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
}

const isFor = ({ tags }: NostrEvent, reader: Pubkey): boolean =>
  tags.some(([name, value]) => name === 'p' && value === reader);
