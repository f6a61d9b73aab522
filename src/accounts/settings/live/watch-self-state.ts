// Listens on the account's relays for what its other devices change.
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
  /** Without them only the lists are watched. */
  readonly keys?: SettingsKeys | undefined;
  /** Another device has just made them, and somebody waits for what it has written. */
  readonly areKeysNew?: boolean | undefined;
  /** Cached queries of this key show something old. */
  readonly onStale: (queryKey: readonly unknown[]) => void;
  readonly onRelayList: (event: NostrEvent) => void;
  /** The device has this edition of one of the account's lists. */
  readonly onList: (event: NostrEvent) => void;
}

const DEBOUNCE_MS = 60;
const MIN_GAP_MS = 15_000;
/** A relay that has not sent all it has by then is asked anew. */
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
    // The screens know what the device had when they were opened. What comes later may have been stored by another tab,
    // which tells nobody of lists. An older edition can be news too, when two devices have changed something at once.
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

/** Ends when the relay does, or when it doesn't begin. A lost connection alone is no end: the request is sent again. */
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
    // It can't be reached.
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
    // The relays are asked for it again.
  }
}

/** Hands keys on in bursts: the first change of something shows at once, the next ones now and then. */
class StaleKeyQueue {
  readonly #onStale: SelfStateWatch['onStale'];
  readonly #keys = new QueryKeyDebouncer<readonly unknown[]>(DEBOUNCE_MS, MIN_GAP_MS);
  #timer: ReturnType<typeof setTimeout> | undefined;
  #dueMs = Infinity;
  #isOver = false;

  constructor(onStale: SelfStateWatch['onStale']) {
    this.#onStale = onStale;
  }

  add(key: readonly unknown[]): void {
    if (this.#isOver) {
      this.#onStale(key);
      return;
    }
    this.#keys.add(key);
    this.#schedule();
  }

  /** Nothing is held back any longer: for the next watch it would be no news. */
  end(): void {
    clearTimeout(this.#timer);
    this.#isOver = true;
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
