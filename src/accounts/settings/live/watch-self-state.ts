// Listens on the account's relays for what its other devices change.
import { deviceMs } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { newerFirst } from '#src/core/relay/newest-editions.ts';
import { RELAY_LIST_KIND } from '#src/core/relay/relay-list.ts';
import { allKeyrings, type SettingsKeys, settingsKeyForEvent } from '../keys/settings-keyring.ts';
import { dTagOf, isSettingsRoot } from '../keys/settings-root.ts';
import { QueryKeyDebouncer } from './query-key-debouncer.ts';
import { queryKeyForEvent, queryKeyForSettingsKey, selfStateFilters } from './self-state.ts';

export interface SelfStateWatch {
  readonly pool: Pick<RelayPool, 'group'>;
  readonly eventStore: Promise<EventStore>;
  readonly pubkey: string;
  readonly relays: readonly string[];
  /** Without them only the lists are watched. */
  readonly keys?: SettingsKeys | undefined;
  /** Cached queries of this key show something old. */
  readonly onStale: (queryKey: readonly unknown[]) => void;
  readonly onRelayList: (event: NostrEvent) => void;
}

const DEBOUNCE_MS = 60;
const MIN_GAP_MS = 15_000;

export function watchSelfState(watch: SelfStateWatch): Release {
  const { eventStore, pool, pubkey, relays, keys, onRelayList } = watch;
  const end = new AbortController();
  const queue = new StaleKeyQueue(watch.onStale);
  const accepted = new Map<string, Rumor>();
  const filters = selfStateFilters(pubkey, keys);

  /** Relays send old editions too, and each sends the same ones. */
  const isNews = (event: Rumor): boolean => {
    // Of roots, the older ones are wanted as well: documents may lie under them.
    const id = isSettingsRoot(event) ? event.id : `${event.kind}:${event.pubkey}:${dTagOf(event) ?? ''}`;
    const known = accepted.get(id);
    if (known && newerFirst(event, known) >= 0) return false;
    accepted.set(id, event);
    return true;
  };
  const receive = async (event: NostrEvent, isLive: boolean): Promise<void> => {
    const key = event.pubkey === pubkey ? undefined : keys && settingsKeyForEvent(allKeyrings(keys), event);
    if ((event.pubkey !== pubkey && !key) || !isNews(event)) return;
    if (event.kind === RELAY_LIST_KIND) onRelayList(event);
    // The screens know what the device had when they were opened.
    const wasKnown = !isLive && (await isStored(eventStore, event));
    await store(eventStore, event);
    const stale = key ? queryKeyForSettingsKey(key) : queryKeyForEvent(event);
    if (stale && !wasKnown && !end.signal.aborted) queue.add(stale);
  };
  const listen = async (relay: string): Promise<void> => {
    let isLive = false;
    // A group tries again when its relay fails.
    for await (const message of pool.group([relay]).req(filters, { signal: end.signal, cache: false })) {
      if (message[0] === 'EOSE') isLive = true;
      if (message[0] === 'EVENT') void receive(message[2], isLive);
    }
  };

  for (const relay of relays) listen(relay).catch(() => {}); // The others go on.
  return () => {
    end.abort();
    queue.end();
  };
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

  constructor(onStale: SelfStateWatch['onStale']) {
    this.#onStale = onStale;
  }

  add(key: readonly unknown[]): void {
    this.#keys.add(key);
    this.#schedule();
  }

  end(): void {
    clearTimeout(this.#timer);
  }

  #schedule(): void {
    const nowMs = deviceMs();
    const delayMs = this.#keys.nextDelay(nowMs);
    if (delayMs === undefined || nowMs + delayMs >= this.#dueMs) return;
    clearTimeout(this.#timer);
    this.#dueMs = nowMs + delayMs;
    this.#timer = setTimeout(() => this.#fire(), delayMs);
  }

  #fire(): void {
    this.#dueMs = Infinity;
    for (const key of this.#keys.takeDue(deviceMs())) this.#onStale(key);
    this.#schedule();
  }
}
