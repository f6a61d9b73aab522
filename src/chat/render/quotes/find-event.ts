// Searches for an event that a text refers to: on the relays named by the link, then on its author's relays, and
// finally with the help of other events that refer to it.
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { isNostrId } from '#src/core/nostr/nip19.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';

const RELAY_LIST_KIND = 10_002;
const MAX_FETCH_RELAYS = 5;
const MAX_REFERENCES = 20;
const MAX_CANDIDATES = 3;

const POOL_TIMEOUT_MS = 5_000;
const HINTS_TIMEOUT_MS = 6_000;
const AUTHOR_TIMEOUT_MS = 8_000;
const DISCOVERY_TIMEOUT_MS = 15_000;

type Found = Promise<NostrEvent | null>;
export type EventPool = Pick<RelayPool, 'query' | 'asGuest'>;

/** Relays named by strangers: only those with TLS and outside private networks. */
export const hintRelaysForFetch = (relays: readonly string[] = []): RelayUrl[] =>
  normalizeRelayList(relays).filter((url) => url.startsWith('wss://') && !isPrivateHost(url));

/** Queries the relays that are connected anyway. */
export async function queryPool(pool: Pick<EventPool, 'query'>, filter: NostrFilter, signal: AbortSignal): Found {
  const [event = null] = await pool.query([filter], { signal: within(signal, POOL_TIMEOUT_MS) }).catch(() => []);
  return event;
}

/** Returns the first result from any of these relays. The other requests run until their own time-out. */
export function queryHintedRelays(
  pool: EventPool,
  relays: readonly string[],
  filter: NostrFilter,
  signal: AbortSignal,
): Found {
  const deadline = within(signal, HINTS_TIMEOUT_MS);
  const hints = hintRelaysForFetch(relays).slice(0, MAX_FETCH_RELAYS);
  return firstNonNull(
    hints.map(async (url) => {
      const [event = null] = await pool.asGuest.relay(url).query([filter], { signal: deadline });
      return event;
    }),
  );
}

/** Queries the relays that the author writes to (NIP-65). */
export async function queryAuthorOutbox(
  pool: EventPool,
  author: string,
  filter: NostrFilter,
  signal: AbortSignal,
): Found {
  const deadline = within(signal, AUTHOR_TIMEOUT_MS);
  const list = await queryPool(pool, { kinds: [RELAY_LIST_KIND], authors: [author], limit: 1 }, deadline);
  return list && queryHintedRelays(pool, writeRelaysOf(list), filter, deadline);
}

/** Uses events that refer to this one: their tags can name its relays and author. */
export async function discoverEventByReferences(
  pool: EventPool,
  eventId: string,
  filter: NostrFilter,
  signal: AbortSignal,
): Found {
  const deadline = within(signal, DISCOVERY_TIMEOUT_MS);
  const named = [
    { '#e': [eventId], limit: MAX_REFERENCES },
    { '#q': [eventId], limit: MAX_REFERENCES },
  ];
  const references = await pool.query(named, { signal: within(deadline, POOL_TIMEOUT_MS) }).catch(() => []);
  const links = references
    .flatMap(({ tags }) => tags)
    .filter(([name, value]) => (name === 'e' || name === 'q') && value === eventId);
  const people = references.flatMap(({ tags, pubkey }) => [
    ...tags.flatMap(([name, value]) => (name === 'p' ? [value] : [])),
    pubkey,
  ]);
  const candidates = new Set([...links.map(([, , , author]) => author), ...people].filter(isNostrId));
  return firstNonNull([
    queryHintedRelays(
      pool,
      links.flatMap(([, , relay]) => relay || []),
      filter,
      deadline,
    ),
    ...[...candidates].slice(0, MAX_CANDIDATES).map((author) => queryAuthorOutbox(pool, author, filter, deadline)),
  ]);
}

/** The first value that isn't null; null if there is none. Rejections are ignored. */
export function firstNonNull<Value>(tasks: readonly Promise<Value | null>[]): Promise<Value | null> {
  const values = tasks.map(async (task) => {
    const value = await task;
    if (value === null) throw new Error('Nothing found');
    return value;
  });
  return Promise.any(values).catch(() => null);
}

const writeRelaysOf = ({ tags }: NostrEvent): string[] =>
  tags.flatMap(([name, url, use]) => (name === 'r' && url && use !== 'read' ? [url] : []));

const within = (signal: AbortSignal, ms: number): AbortSignal => AbortSignal.any([signal, AbortSignal.timeout(ms)]);
