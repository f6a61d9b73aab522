// The layer between screens and relays: it batches lookups made at the same moment, shares identical requests, and
// stores received events on the device.
import { chunksOf } from '../chunks-of.ts';
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayClient, RelayMessage, RelayPool, RequestOptions } from '../contracts/relay.ts';
import type { EventStore } from '../contracts/store.ts';
import { logRelayReq } from '../debug/relay-log.ts';
import { lazyModule } from '../waves.ts';
import { abortable } from './abortable.ts';
import { BatchCollector, type AnswerBatch } from './batch-collector.ts';
import { coalescingKey } from './coalescing-key.ts';
import { newerFirst } from './newest-editions.ts';
import type { Lookup } from './plan-lookup.ts';
import { GIFT_WRAP_KINDS } from './relay-frames.ts';
import { replaceableLookupKey } from './replaceable-lookup.ts';
import { queryTimeoutMs } from './several-relays.ts';
import { SharedSubscription } from './shared-subscription.ts';

const loadPlans = lazyModule('following', () => import('./plan-lookup.ts'));

const BATCH_KEY_LIMIT = 50;
const REPLACEABLE_EOSE_GRACE_MS = 1_000;

export class CachingQueryLayer implements RelayPool {
  readonly #pool: RelayPool;
  readonly #store: Promise<EventStore> | undefined;
  readonly #collectors = new Map<string, BatchCollector>();
  readonly #replaceables = new BatchCollector((keys, signal) => this.#answerReplaceables(keys, signal));
  readonly #inflightQueries = new Map<string, Promise<NostrEvent[]>>();
  readonly #sharedSubs = new Map<string, SharedSubscription>();
  #plans: Promise<Awaited<ReturnType<typeof loadPlans>> | undefined> | undefined;

  readonly asGuest: RelayPool['asGuest'] = {
    relay: (url) =>
      this.#wrapCaching(this.#pool.asGuest.relay(url), `guest(${url})`, [url], normalizeRelayUrl(url) ?? url),
  };

  /** Without a store nothing is cached. */
  constructor(pool: RelayPool, store?: Promise<EventStore>) {
    this.#pool = pool;
    this.#store = store;
  }

  get relays(): RelayPool['relays'] {
    return this.#pool.relays;
  }

  async query(filters: readonly NostrFilter[], options: RequestOptions = {}): Promise<NostrEvent[]> {
    const events = await this.#lookUp(filters, options);
    this.cacheEvents(events);
    return events;
  }

  async *req(filters: readonly NostrFilter[], options?: RequestOptions): AsyncGenerator<RelayMessage, void> {
    for await (const message of this.#pool.req(filters, options)) {
      if (message[0] === 'EVENT') this.cacheEvents([message[2]]);
      yield message;
    }
  }

  event(event: NostrEvent, options?: RequestOptions): Promise<void> {
    return this.#pool.event(event, options);
  }

  get writeRelays(): readonly RelayUrl[] {
    return this.#pool.writeRelays;
  }

  routeOf(filters: readonly NostrFilter[]): readonly RelayUrl[] {
    return this.#pool.routeOf(filters);
  }

  connect(): void {
    this.#pool.connect();
  }

  relay(url: string): RelayClient {
    const address = normalizeRelayUrl(url) ?? url;
    return this.#wrapCaching(this.#pool.relay(url), `relay(${address})`, [address], address);
  }

  group(urls: readonly string[]): RelayClient {
    return this.#wrapCaching(this.#pool.group(urls), `group(${urls.length})`, urls);
  }

  close(): Promise<void> {
    return this.#pool.close();
  }

  /** Stores events in the background. Wraps are left out: their content is stored once they have been opened. */
  cacheEvents(events: readonly NostrEvent[], relay?: string): void {
    const kept = events.filter((event) => !GIFT_WRAP_KINDS.has(event.kind));
    if (kept.length === 0) return;
    this.#store
      ?.then((store) => Promise.allSettled(kept.map((event) => store.event(event, { relay }))))
      .catch(() => {}); // The screens have the events; only the next start has to request them again.
  }

  async #lookUp(filters: readonly NostrFilter[], options: RequestOptions): Promise<NostrEvent[]> {
    const replaceable = replaceableLookupKey(filters);
    if (replaceable) return this.#replaceables.request(replaceable, options.signal);
    const lookup = (await this.#loadPlans())?.planLookup(filters);
    if (!lookup) return this.#pool.query(filters, options);
    const { batch, key } = lookup;
    let collector = this.#collectors.get(batch);
    if (!collector) {
      collector = new BatchCollector(inChunks((keys, signal) => this.#answerLookups(lookup, keys, signal)));
      this.#collectors.set(batch, collector);
    }
    try {
      return await collector.request(key, options.signal);
    } finally {
      if (collector.isIdle) this.#collectors.delete(batch);
    }
  }

  /** All callers share one promise, so that lookups made at the same moment end up in the same batch. */
  #loadPlans() {
    this.#plans ??= loadPlans.ahead().catch(() => (this.#plans = undefined));
    return this.#plans;
  }

  async #answerLookups(lookup: Lookup, keys: readonly string[], signal?: AbortSignal) {
    const answers = new Map<string, NostrEvent[]>(keys.map((key) => [key, []]));
    const found = this.#pool.query(lookup.filtersFor(keys), { signal, turn: lookup.turn });
    const events = await (lookup.canFail ? found : found.catch(() => []));
    for (const event of events) {
      for (const key of new Set(lookup.keysOf(event))) {
        const answer = key === undefined ? undefined : answers.get(key);
        if (!answer) continue;
        if (!lookup.wantsNewest || answer.length === 0) answer.push(event);
        else if (newerFirst(event, answer[0]!) < 0) answer[0] = event;
      }
    }
    return answers;
  }

  /** Authors whose same kinds are wanted share a request. */
  async #answerReplaceables(keys: readonly string[], signal?: AbortSignal) {
    const answers = new Map<string, NostrEvent[]>();
    const ask = async (kinds: readonly number[], authors: readonly string[]) => {
      const filter = { kinds, authors, limit: kinds.length * authors.length };
      const options = { signal, eoseTimeout: REPLACEABLE_EOSE_GRACE_MS };
      for (const event of await this.#pool.query([filter], options).catch(() => [])) {
        const key = `${event.kind}:${event.pubkey}`;
        const [known] = answers.get(key) ?? [];
        if (!known || newerFirst(event, known) < 0) answers.set(key, [event]);
      }
    };
    await Promise.all(authorsByKinds(keys).map(([kinds, authors]) => ask(kinds, authors)));
    // Relays that truncate long answers would leave users without a name, so missing profiles are requested a second
    // time.
    const nameless = keys.filter((key) => key.startsWith('0:') && !answers.has(key)).map((key) => key.slice(2));
    if (!signal?.aborted) await Promise.all(chunksOf(nameless, BATCH_KEY_LIMIT).map((authors) => ask([0], authors)));
    return answers;
  }

  #wrapCaching(client: RelayClient, scope: string, relays: readonly string[], relay?: string): RelayClient {
    const coalescedQuery = (
      mode: 'query' | 'queryStrict',
      filters: readonly NostrFilter[],
      { signal, ...options }: RequestOptions = {},
    ): Promise<NostrEvent[]> => {
      if (signal?.aborted) return Promise.reject(signal.reason as Error);
      const key = [scope, mode, coalescingKey(relays, filters), JSON.stringify(options)].join('::');
      let query = this.#inflightQueries.get(key);
      if (!query) {
        logRelayReq(relays, filters, scope);
        query = client[mode](filters, { ...options, signal: AbortSignal.timeout(queryTimeoutMs(options)) });
        this.#inflightQueries.set(key, query);
        query
          .then((events) => this.cacheEvents(events, relay))
          .catch(() => {}) // Every caller gets the error itself.
          .finally(() => this.#inflightQueries.delete(key));
      }
      return abortable(query, signal);
    };
    return {
      query: (filters, options) => coalescedQuery('query', filters, options),
      queryStrict: (filters, options) => coalescedQuery('queryStrict', filters, options),
      req: (filters, options = {}) => this.#coalescedReq(client, scope, relays, filters, options, relay),
      event: (event, options) => client.event(event, options),
    };
  }

  async *#coalescedReq(
    client: RelayClient,
    scope: string,
    relays: readonly string[],
    filters: readonly NostrFilter[],
    { signal, cache = true, ...options }: Parameters<RelayClient['req']>[1] & object,
    relay?: string,
  ): AsyncGenerator<RelayMessage, void> {
    if (signal?.aborted) return;
    const key = [scope, coalescingKey(relays, filters), JSON.stringify(options), cache].join('::');
    let shared = this.#sharedSubs.get(key);
    if (!shared) {
      logRelayReq(relays, filters, scope);
      const subscription = new SharedSubscription((stop) => client.req(filters, { ...options, signal: stop }), {
        onMessage: (message) => {
          if (cache && message[0] === 'EVENT') this.cacheEvents([message[2]], relay);
        },
        onStarted: () => {
          if (this.#sharedSubs.get(key) === subscription) this.#sharedSubs.delete(key);
        },
      });
      this.#sharedSubs.set(key, subscription);
      shared = subscription;
    }
    yield* shared.subscribe(signal);
  }
}

/** The pubkeys of "kind:pubkey" keys, in groups that share the same kinds. */
function authorsByKinds(keys: readonly string[]): [kinds: number[], authors: string[]][] {
  const kindsOf = new Map<string, number[]>();
  for (const key of keys) {
    const [kind, author = ''] = key.split(':');
    kindsOf.set(author, [...(kindsOf.get(author) ?? []), Number(kind)]);
  }
  const groups = new Map<string, [number[], string[]]>();
  for (const [author, unsorted] of kindsOf) {
    const kinds = unsorted.toSorted((a, b) => a - b);
    const group = groups.get(kinds.join());
    if (group) group[1].push(author);
    else groups.set(kinds.join(), [kinds, [author]]);
  }
  return [...groups.values()];
}

const inChunks =
  (answer: AnswerBatch): AnswerBatch =>
  async (keys, signal) => {
    const answers = await Promise.all(chunksOf(keys, BATCH_KEY_LIMIT).map((chunk) => answer(chunk, signal)));
    return new Map(answers.flatMap((each) => [...each]));
  };
