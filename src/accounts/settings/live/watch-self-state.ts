// Subscribes to changes that the account's other devices make on its relays.
import { BoundedSet } from '#src/core/bounded-set.ts';
import { steadyMs, sleep } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { RelayClient, RequestTurn } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import type { ReadingPool } from '#src/core/relay/relay-set-query.ts';
import { ownListsFilter, ownListsPool } from '../../lists/own/own-lists.ts';
import { allKeyrings, type SettingsKeys, settingsKeyForEvent } from '../keys/settings-keyring.ts';
import { QueryKeyDebouncer } from './query-key-debouncer.ts';
import { APP_DATA_KIND } from '../keys/settings-root.ts';
import { queryKeyForEvent, queryKeyForSettingsKey, settingsFilters } from './self-state.ts';

export interface SelfStateWatch {
  readonly pool: ReadingPool;
  readonly eventStore: Promise<EventStore>;
  readonly pubkey: string;
  readonly relays: readonly string[];
  /** Without keys only the lists are watched. */
  readonly keys?: SettingsKeys | undefined;
  /** Another device has just created the keys, and the user is waiting for its data. */
  readonly areKeysNew?: boolean | undefined;
  /** Called with the key of cached queries that are outdated. */
  readonly onStale: (queryKey: readonly unknown[]) => void;
  readonly onRelayList: (event: NostrEvent) => void;
  /** Called when this device has received an edition of one of the account's lists. */
  readonly onList: (event: NostrEvent) => void;
}

const DEBOUNCE_MS = 60;
const MIN_GAP_MS = 15_000;
/** A relay that hasn't sent all it has after this time gets a new request. */
const SILENCE_MS = 40_000;
const RETRY_MS = 30_000;
const MAX_RECEIVED = 1_000;

export function watchSelfState(watch: SelfStateWatch): Release {
  const { eventStore, pool, pubkey, relays, keys, onList, onRelayList } = watch;
  const end = new AbortController();
  const queue = new StaleKeyQueue(watch.onStale);
  const received = new BoundedSet<string>(MAX_RECEIVED);

  const receive = async (event: NostrEvent, isLive: boolean): Promise<void> => {
    const key = event.pubkey === pubkey ? undefined : keys && settingsKeyForEvent(allKeyrings(keys), event);
    if (event.pubkey !== pubkey && !key) return;
    if (event.kind === RELAY_LIST_KIND) onRelayList(event);
    // The screens show what was stored when they were opened. A list that arrives later may have been stored by another
    // tab, which doesn't notify this one. An older edition can be relevant too, if two devices made changes at the same
    // time.
    const isNewList = !key && received.addNew(event.id) && isLive;
    const wasKnown = (await isStored(eventStore, event)) && !isNewList;
    await store(eventStore, event);
    if (event.kind !== APP_DATA_KIND && !end.signal.aborted) onList(event);
    const stale = key ? queryKeyForSettingsKey(key) : queryKeyForEvent(event);
    if (stale && !wasKnown) queue.add(stale);
  };
  const listen = async (
    from: ReadingPool,
    relay: string,
    filters: readonly NostrFilter[],
    firstTurn?: RequestTurn,
  ): Promise<void> => {
    let turn = firstTurn;
    while (!end.signal.aborted) {
      await follow(from.relay(relay), filters, turn, end.signal, (event, isLive) => void receive(event, isLive));
      turn = 'later';
      await sleep(RETRY_MS, end.signal);
    }
  };

  const lists = ownListsPool(pool, pubkey);
  for (const relay of relays) {
    void listen(lists, relay, [ownListsFilter(pubkey)], 'later');
    if (keys) void listen(pool, relay, settingsFilters(pubkey, keys), watch.areKeysNew ? undefined : 'later');
  }
  return () => {
    end.abort();
    queue.end();
  };
}

/** Ends when the relay closes the request or doesn't answer it. After a lost connection the request is sent again. */
async function follow(
  relay: RelayClient,
  filters: readonly NostrFilter[],
  turn: RequestTurn | undefined,
  end: AbortSignal,
  onEvent: (event: NostrEvent, isLive: boolean) => void,
): Promise<void> {
  let isLive = false;
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(), SILENCE_MS);
  try {
    const signal = AbortSignal.any([end, silence.signal]);
    for await (const message of relay.req(filters, { signal, turn, isLasting: true, cache: false })) {
      if (message[0] === 'EVENT') {
        onEvent(message[2], isLive);
        continue;
      }
      isLive = true;
      clearTimeout(timer);
    }
  } catch {
    // The relay can't be reached.
  }
  clearTimeout(timer);
}

async function isStored(eventStore: Promise<EventStore>, { id }: Rumor): Promise<boolean> {
  try {
    return (await (await eventStore).query([{ ids: [id] }])).length > 0;
  } catch {
    return false;
  }
}

async function store(eventStore: Promise<EventStore>, event: NostrEvent): Promise<void> {
  try {
    await (await eventStore).event(event);
  } catch {
    // The relays are queried for it again.
  }
}

/** Reports stale keys in bursts: the first change is reported immediately, further ones at intervals. */
class StaleKeyQueue {
  readonly #onStale: SelfStateWatch['onStale'];
  readonly #keys = new QueryKeyDebouncer<readonly unknown[]>(DEBOUNCE_MS, MIN_GAP_MS);
  #timer: ReturnType<typeof setTimeout> | undefined;
  #dueMs = Infinity;
  #isStopped = false;

  constructor(onStale: SelfStateWatch['onStale']) {
    this.#onStale = onStale;
  }

  add(key: readonly unknown[]): void {
    if (this.#isStopped) {
      this.#onStale(key);
      return;
    }
    this.#keys.add(key);
    this.#schedule();
  }

  /** Reports all delayed keys, because the next watch wouldn't consider these events new. */
  end(): void {
    clearTimeout(this.#timer);
    this.#isStopped = true;
    for (const key of this.#keys.takeDue(Infinity)) this.#onStale(key);
  }

  #schedule(): void {
    const nowMs = steadyMs();
    const delayMs = this.#keys.nextDelay(nowMs);
    if (delayMs === undefined || nowMs + delayMs >= this.#dueMs) return;
    clearTimeout(this.#timer);
    this.#dueMs = nowMs + delayMs;
    this.#timer = setTimeout(() => this.#fire(), delayMs);
  }

  #fire(): void {
    this.#dueMs = Infinity;
    for (const key of this.#keys.takeDue(steadyMs())) this.#onStale(key);
    this.#schedule();
  }
}
