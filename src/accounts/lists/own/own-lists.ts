// What an account stores on its relays for itself. Screens and services request one list after another, and relays
// limit requests. So each relay gets a single lasting request for all lists, and everything else reads from its answer.
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient, RelayMessage, RequestOptions } from '#src/core/contracts/relay.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { wasAskedFor } from '#src/core/relay/filter-limit.ts';
import { MessageQueue } from '#src/core/relay/message-queue.ts';
import { editionAddress, newerFirst, newestEditions } from '#src/core/relay/newest-editions.ts';
import { queryRelaySetEvents, type ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { queryStoreByAuthor } from './editions.ts';

/**
 * The profile, follows, blocks, relays, media servers, emoji, payment targets, invites, communities and similar lists.
 */
export const OWN_LIST_KINDS = [
  0, 3, 10_000, 10_002, 10_007, 10_009, 10_030, 10_050, 10_063, 10_077, 10_133, 13_303, 33_302,
] as const;

const COMMUNITY_LIST_KIND = 33_302;

export type OwnListKind = (typeof OWN_LIST_KINDS)[number];

/** How long a relay stays subscribed after the last reader has left. */
const LINGER_MS = 60_000;
/**
 * After this time, a silent relay gets a new request from the next reader. It can take a while until a request is sent.
 */
const SILENCE_MS = 40_000;
const MESSAGE_ID = 'own lists';

export const ownListsFilter = (pubkey: string): NostrFilter => ({ authors: [pubkey], kinds: OWN_LIST_KINDS });

interface AccountLists {
  readonly relays: Map<string, FollowedLists>;
  isAwaited: boolean;
}

/** By account. */
const followed = new WeakMap<ReadingPool, Map<string, AccountLists>>();

/**
 * A pool for code that only displays the account's lists. It returns what a relay has sent until the relay sends
 * something newer. Code that writes a list must read it from `pool` itself.
 */
export function ownListsPool(pool: ReadingPool, pubkey: string): ReadingPool {
  const account = followedLists(pool, pubkey);
  const { relays } = account;
  const follow = (url: string): FollowedLists => {
    const known = relays.get(url);
    if (known) return known;
    const lists: FollowedLists = new FollowedLists(
      (signal) => askForLists(pool.relay(url), pubkey, signal, account.isAwaited),
      () => {
        if (relays.get(url) === lists) relays.delete(url);
      },
    );
    relays.set(url, lists);
    return lists;
  };
  const isOwn = ({ authors, kinds = [], limit: _limit, ...others }: NostrFilter) =>
    authors?.join() === pubkey &&
    kinds.length > 0 &&
    kinds.every((kind) => OWN_LIST_KINDS.includes(kind as OwnListKind)) &&
    Object.keys(others).length === 0;
  const listsPool: ReadingPool = {
    query: (filters, options) =>
      relays.size > 0 && filters.every(isOwn)
        ? queryRelaySetEvents(listsPool, [...relays.keys()], filters, options?.signal).then(newestEditions)
        : pool.query(filters, options),
    relay: (url) => {
      const relay = pool.relay(url);
      return {
        query: (filters, options) => relay.query(filters, options),
        queryStrict: (filters, options) => relay.queryStrict(filters, options),
        event: (event, options) => relay.event(event, options),
        req: (filters, options) =>
          filters.every(isOwn) ? follow(url).read(filters, options) : relay.req(filters, options),
      };
    },
  };
  return listsPool;
}

/** Sends the request immediately, also for earlier readers, because something is waiting for a list. */
export function hastenOwnLists(pool: ReadingPool, pubkey: string): void {
  const account = followedLists(pool, pubkey);
  if (account.isAwaited) return;
  account.isAwaited = true;
  for (const lists of account.relays.values()) lists.hasten();
}

function followedLists(pool: ReadingPool, pubkey: string): AccountLists {
  const accounts = followed.get(pool) ?? new Map<string, AccountLists>();
  followed.set(pool, accounts);
  const account: AccountLists = accounts.get(pubkey) ?? { relays: new Map(), isAwaited: false };
  accounts.set(pubkey, account);
  registerExitReset('own lists', () => {
    for (const lists of [...accounts.values()].flatMap(({ relays }) => [...relays.values()])) lists.end();
  });
  return account;
}

async function* askForLists(
  relay: RelayClient,
  pubkey: string,
  signal: AbortSignal,
  isAwaited: boolean,
): AsyncGenerator<RelayMessage, void> {
  // A device that knows the account's communities shows them, and can wait for newer data.
  const { events } = await queryStoreByAuthor(getEventStore(), pubkey, [COMMUNITY_LIST_KIND], signal);
  const turn = events.length > 0 && !isAwaited ? 'later' : undefined;
  yield* relay.req([ownListsFilter(pubkey)], { signal, turn, isLasting: true, cache: false });
}

interface Reader {
  readonly filters: readonly NostrFilter[];
  readonly messages: MessageQueue<RelayMessage>;
}

/** One relay's lists, subscribed as long as there are readers. */
class FollowedLists {
  readonly #readers = new Set<Reader>();
  /** The newest edition of each list. */
  readonly #events = new Map<string, NostrEvent>();
  readonly #ask: (signal: AbortSignal) => AsyncIterable<RelayMessage>;
  readonly #onEnd: () => void;
  readonly #silenceTimer = setTimeout(() => this.end(), SILENCE_MS);
  #lingerTimer: ReturnType<typeof setTimeout> | undefined;
  #stop = new AbortController();
  #isAnswered = false;

  constructor(ask: (signal: AbortSignal) => AsyncIterable<RelayMessage>, onEnd: () => void) {
    this.#ask = ask;
    this.#onEnd = onEnd;
    void this.#follow(this.#stop.signal);
  }

  /** Sends the request again, unless the relay has answered. */
  hasten(): void {
    if (this.#isAnswered) return;
    this.#stop.abort();
    this.#stop = new AbortController();
    void this.#follow(this.#stop.signal);
  }

  /** The reader's time-out begins immediately, because the request for all lists may have been sent long ago. */
  async *read(
    filters: readonly NostrFilter[],
    { signal: stop, timeoutMs }: RequestOptions = {},
  ): AsyncGenerator<RelayMessage, void> {
    const signals = [...(stop ? [stop] : []), ...(timeoutMs ? [AbortSignal.timeout(timeoutMs)] : [])];
    const signal = AbortSignal.any(signals);
    if (signal.aborted) return;
    const reader: Reader = { filters, messages: new MessageQueue() };
    for (const event of this.#events.values()) this.#send(reader, ['EVENT', MESSAGE_ID, event]);
    if (this.#isAnswered) this.#send(reader, ['EOSE', MESSAGE_ID]);
    clearTimeout(this.#lingerTimer);
    this.#readers.add(reader);
    const leave = () => {
      reader.messages.finish();
      if (this.#readers.delete(reader) && this.#readers.size === 0) {
        this.#lingerTimer = setTimeout(() => this.end(), LINGER_MS);
      }
    };
    signal.addEventListener('abort', leave, { once: true });
    try {
      yield* reader.messages.read();
    } finally {
      signal.removeEventListener('abort', leave);
      leave();
    }
  }

  end(): void {
    clearTimeout(this.#silenceTimer);
    clearTimeout(this.#lingerTimer);
    this.#onEnd();
    this.#stop.abort();
  }

  async #follow(signal: AbortSignal): Promise<void> {
    let failure: unknown;
    try {
      for await (const message of this.#ask(signal)) {
        if (message[0] === 'EVENT') this.#keep(message[2]);
        else if (message[0] === 'EOSE') {
          clearTimeout(this.#silenceTimer);
          this.#isAnswered = true;
        }
        for (const reader of this.#readers) this.#send(reader, message);
      }
    } catch (error) {
      failure = error;
    }
    // A newer request has replaced this one.
    if (signal !== this.#stop.signal) return;
    this.end();
    for (const { messages: queue } of this.#readers) queue.finish(failure);
  }

  #keep(event: NostrEvent): void {
    const address = editionAddress(event) ?? event.id;
    const known = this.#events.get(address);
    if (!known || newerFirst(event, known) < 0) this.#events.set(address, event);
  }

  #send({ filters, messages }: Reader, message: RelayMessage): void {
    if (message[0] !== 'EVENT' || wasAskedFor(message[2], filters)) messages.push(message);
  }
}
