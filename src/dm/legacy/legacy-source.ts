// Fetches a user's old-style messages (NIP-04) from relays into the device's store.
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RequestTurn } from '#src/core/contracts/relay.ts';
import type { EventStore, QueryOptions } from '#src/core/contracts/store.ts';
import { readOlderPage } from '../inbox/read-older-page.ts';
import { isFarAhead } from '../protocol/rumor.ts';
import type { Dm17Context } from '../types.ts';
import { LEGACY_MESSAGE_KIND, readStoredMessages, type StoredMessages } from './legacy-messages.ts';

/** The time up to which each relay has been read, in unix seconds. */
export interface PullFloors {
  readonly read: (relay: RelayUrl) => number | undefined;
  readonly write: (relay: RelayUrl, secs: number) => void;
}

/** One direction of messages on one relay, read backwards from the newest. */
interface Lane {
  readonly relay: RelayUrl;
  readonly filter: NostrFilter;
  /** Where the next page starts; undefined for the newest messages. */
  until?: number;
  isAtEnd: boolean;
}

export const PAGE_MESSAGES = 500;
/**
 * After fewer messages than this, there is probably nothing more. The next page is requested immediately to confirm
 * that.
 */
const FEW_MESSAGES = 50;
const RELAY_TIMEOUT_MS = 8_000;
/** Messages may be slightly backdated, and reach a relay late. */
const OVERLAP_SECS = 600;

export class LegacySource {
  readonly #pool: Dm17Context['nostr'];
  readonly #store: Promise<EventStore>;
  readonly #filters: readonly NostrFilter[];
  readonly #floors: PullFloors;
  readonly #lanes: readonly Lane[];

  constructor(
    { nostr, relays }: Pick<Dm17Context, 'nostr' | 'relays'>,
    store: Promise<EventStore>,
    filters: readonly NostrFilter[],
    floors: PullFloors,
  ) {
    this.#pool = nostr;
    this.#store = store;
    this.#filters = filters;
    this.#floors = floors;
    this.#lanes = relays.flatMap((relay) => filters.map((filter): Lane => ({ relay, filter, isAtEnd: false })));
  }

  /** Whether relays may have older messages. */
  get hasMore(): boolean {
    return this.#lanes.some(({ isAtEnd }) => !isAtEnd);
  }

  async readStored(limit: number, options: QueryOptions = {}): Promise<StoredMessages> {
    return readStoredMessages(await this.#store, this.#filters, limit, options);
  }

  /**
   * Fetches what is new since each relay was last read; from a relay that was never read, its newest messages. Resolves
   * to whether any relay has answered.
   */
  async fetchNew(signal: AbortSignal): Promise<boolean> {
    const startSecs = nowSeconds();
    const relays = [...new Set(this.#lanes.map(({ relay }) => relay))];
    const read = await Promise.allSettled(
      relays.map(async (relay) => {
        const floor = this.#floors.read(relay);
        const lanes = this.#lanes.filter((lane) => lane.relay === relay);
        await Promise.all(
          lanes.map(async (lane) =>
            floor === undefined ? this.#fetchPage(lane, signal) : this.#fetchSince(lane, floor - OVERLAP_SECS, signal),
          ),
        );
        // If the relay didn't answer, the floor stays and the same period is requested again.
        this.#floors.write(relay, startSecs);
      }),
    );
    return read.some(({ status }) => status === 'fulfilled');
  }

  /** Fetches the next page from each relay that has more. Resolves to whether any relay has answered. */
  async fetchOlder(signal?: AbortSignal): Promise<boolean> {
    const open = this.#lanes.filter(({ isAtEnd }) => !isAtEnd);
    const read = await Promise.allSettled(open.map(async (lane) => this.#fetchPage(lane, signal)));
    return read.some(({ status }) => status === 'fulfilled');
  }

  async #fetchPage(lane: Lane, signal?: AbortSignal): Promise<void> {
    let count = 0;
    do {
      const page = await readOlderPage(async (bounds) => this.#ask(lane, bounds, signal), lane.until, PAGE_MESSAGES);
      await this.#keep(page.wraps);
      count += page.wraps.filter(({ created_at }) => !isFarAhead(created_at)).length;
      lane.until = page.until ?? lane.until;
      lane.isAtEnd = page.until === undefined;
    } while (!lane.isAtEnd && count < FEW_MESSAGES);
  }

  async #fetchSince(lane: Lane, since: number, signal: AbortSignal): Promise<void> {
    const ask = async (bounds: NostrFilter) => this.#ask(lane, { since, ...bounds }, signal, 'later');
    let until: number | undefined;
    do {
      const page = await readOlderPage(ask, until, PAGE_MESSAGES);
      await this.#keep(page.wraps);
      until = page.until;
    } while (until !== undefined && until >= since);
  }

  async #ask(
    { filter, relay }: Lane,
    bounds: NostrFilter,
    signal?: AbortSignal,
    turn?: RequestTurn,
  ): Promise<NostrEvent[]> {
    const options = { signal, turn, timeoutMs: RELAY_TIMEOUT_MS };
    const events = await this.#pool.relay(relay).queryStrict([{ ...filter, ...bounds }], options);
    return events.filter(({ kind }) => kind === LEGACY_MESSAGE_KIND);
  }

  async #keep(events: readonly NostrEvent[]): Promise<void> {
    const store = await this.#store;
    await Promise.all(events.map(async (event) => store.event(event)));
  }
}
