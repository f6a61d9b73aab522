// Several relays that act as one. None of them can delay, empty or end what the others send.
import { sleep } from '../clock.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayClient, RelayMessage, RequestOptions } from '../contracts/relay.ts';
import { totalLimit } from './filter-limit.ts';
import { MessageQueue } from './message-queue.ts';
import { newestEditions } from './newest-editions.ts';
import { BoundedSet } from '../bounded-set.ts';

const EOSE_TIMEOUT_MS = 300;
const RETRY_MS = 30_000;
const MAX_HANDED_ON = 10_000;
/** Readers of a merged stream see one subscription id for all requests behind it. */
const MERGED_ID = 'merged';

/**
 * The longest time for a query. Background requests can be sent half a minute late. Long answers, which are timed by
 * silence, can take minutes on slow networks.
 */
export function queryTimeoutMs({ silentMs, turn }: Pick<RequestOptions, 'silentMs' | 'turn'>): number {
  if (silentMs !== undefined) return 180_000;
  return turn ? 60_000 : 30_000;
}

/**
 * The relays' stored events, newest first. Rejects when no relay has answered completely, unless a partial answer is
 * enough.
 */
export async function queryRelays(
  relays: readonly RelayClient[],
  filters: readonly NostrFilter[],
  { signal, turn, eoseTimeout = EOSE_TIMEOUT_MS }: RequestOptions = {},
  isHalfEnough = true,
): Promise<NostrEvent[]> {
  signal?.throwIfAborted();
  const limit = totalLimit(filters);
  if (relays.length === 0 || limit === 0) return [];
  const events = new Map<string, NostrEvent>();
  // Only for lookups by id is it certain that no relay has a better answer.
  const complete = filters.every(({ ids }) => ids) ? limit : Infinity;
  const done = new AbortController();
  const stop = AbortSignal.any([
    done.signal,
    AbortSignal.timeout(queryTimeoutMs({ turn })),
    ...(signal ? [signal] : []),
  ]);

  const answers = relays.map(async (relay) => {
    for await (const message of relay.req(filters, { signal: stop, turn })) {
      if (message[0] === 'CLOSED') throw new Error(message[2] || 'The relay closed the request');
      if (message[0] === 'EVENT') events.set(message[2].id, message[2]);
      if (message[0] === 'EOSE' || events.size >= complete) return;
    }
    throw new Error('The relay did not answer in time');
  });
  const failures = Promise.all(
    answers.map((answer) =>
      answer.then(
        () => undefined,
        (error: unknown) => error,
      ),
    ),
  );
  await Promise.race([
    failures,
    Promise.any(answers).then(
      () => (events.size >= complete ? undefined : sleep(eoseTimeout, stop)),
      () => undefined,
    ),
  ]);
  done.abort();
  signal?.throwIfAborted();
  const reasons = await failures;
  const hasAnswer = reasons.some((reason) => reason === undefined) || (isHalfEnough && events.size > 0);
  if (!hasAnswer) throw reasons[0];
  return newestEditions(events.values());
}

/**
 * One stream of what all relays send, without duplicates. Its single EOSE comes when all relays have sent theirs, or
 * soon after the first. A failed relay is tried again as long as the stream lives.
 */
export async function* requestFromRelays(
  relays: readonly RelayClient[],
  filters: readonly NostrFilter[],
  { signal, turn, eoseTimeout = EOSE_TIMEOUT_MS }: RequestOptions = {},
): AsyncGenerator<RelayMessage, void> {
  const messages = new MessageQueue<RelayMessage>();
  const handedOn = new BoundedSet<string>(MAX_HANDED_ON);
  const done = new AbortController();
  const stop = AbortSignal.any([done.signal, ...(signal ? [signal] : [])]);
  const catchingUp = new Set(relays);
  let hasAnswer = false;
  let isCaughtUp = false;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const catchUp = () => {
    clearTimeout(timer);
    if (!isCaughtUp) messages.push(['EOSE', MERGED_ID]);
    isCaughtUp = true;
  };
  const settle = (relay: RelayClient) => {
    catchingUp.delete(relay);
    if (!hasAnswer) return;
    if (catchingUp.size === 0) catchUp();
    else timer ??= setTimeout(catchUp, eoseTimeout);
  };
  /** Ends when the relay rejects the request. */
  const read = async (relay: RelayClient): Promise<void> => {
    while (!stop.aborted) {
      try {
        for await (const message of relay.req(filters, { signal: stop, turn })) {
          if (message[0] === 'CLOSED') return;
          if (message[0] === 'EVENT' && handedOn.addNew(message[2].id)) messages.push(['EVENT', MERGED_ID, message[2]]);
          if (message[0] !== 'EOSE') continue;
          hasAnswer = true;
          settle(relay);
        }
      } catch {
        // The relay can't be reached. The others go on.
      }
      settle(relay);
      await sleep(RETRY_MS, stop);
    }
  };

  const end = () => messages.finish();
  stop.addEventListener('abort', end, { once: true });
  void Promise.all(relays.map((relay) => read(relay).finally(() => settle(relay)))).then(() => {
    if (!isCaughtUp) messages.push(['CLOSED', MERGED_ID, 'no relay has answered']);
    end();
  });
  try {
    if (!stop.aborted) yield* messages.read();
  } finally {
    clearTimeout(timer);
    done.abort();
  }
}

/** Resolves when the first relay has accepted the event; the others still get it. */
export async function publishToRelays(
  relays: readonly RelayClient[],
  event: NostrEvent,
  options: RequestOptions = {},
): Promise<void> {
  try {
    await firstAcceptance(relays.map((relay) => relay.event(event, options)));
  } catch (failure) {
    options.signal?.throwIfAborted();
    throw failure;
  }
}

/** Resolves when the first relay has accepted an event. Otherwise rejects with a relay's reason, and all as its cause. */
export async function firstAcceptance(answers: readonly Promise<void>[]): Promise<void> {
  try {
    await Promise.any(answers);
  } catch (failure) {
    const [reason] = (failure as AggregateError).errors as unknown[];
    const message = reason instanceof Error ? reason.message : 'There is no relay to publish to';
    throw new Error(message, { cause: failure });
  }
}
