// The relay list that accounts publish (NIP-65, kind 10002): where they read, and where they write.
import { normalizeRelayUrl } from '../config/relay-url.ts';
import type { NostrEvent } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import { newerFirst } from './newest-editions.ts';
import {
  queryRelaySet,
  type MultiRelayQueryResult,
  type ReadingPool,
  type RelaySetQueryOptions,
} from './relay-set-query.ts';
import { verifyEvent } from './verify-events.ts';

export const RELAY_LIST_KIND = 10_002;
const MAX_RELAYS = 16;

/** At least one of the two is true. */
export interface RelayListEntry {
  readonly url: RelayUrl;
  readonly read: boolean;
  readonly write: boolean;
}

export interface RelayListDiscovery {
  readonly event: NostrEvent;
  readonly relays: readonly RelayListEntry[];
}

export type RelayListQueryResult = MultiRelayQueryResult & { readonly discovery?: RelayListDiscovery };

export function parseRelayListTags({ tags }: Pick<NostrEvent, 'tags'>): RelayListEntry[] {
  const entries = new Map<RelayUrl, RelayListEntry>();
  for (const [name, address, direction = ''] of tags) {
    const url = name === 'r' && address ? normalizeRelayUrl(address) : undefined;
    if (!url || !['', 'read', 'write'].includes(direction)) continue;
    const entry = entries.get(url);
    if (!entry && entries.size === MAX_RELAYS) continue;
    entries.set(url, {
      url,
      read: entry?.read || direction !== 'write',
      write: entry?.write || direction !== 'read',
    });
  }
  return [...entries.values()];
}

export function relayListTags(entries: readonly Readonly<Record<'read' | 'write', boolean> & { url: string }>[]) {
  const tags = entries.flatMap(({ url, read, write }) => (read || write ? [tagOf(url, read, write)] : []));
  return parseRelayListTags({ tags }).map(({ url, read, write }) => tagOf(url, read, write));
}

const tagOf = (url: string, read: boolean, write: boolean): string[] =>
  read && write ? ['r', url] : ['r', url, read ? 'read' : 'write'];

export const newestRelayListEvent = (events: readonly NostrEvent[]): NostrEvent | undefined =>
  events
    .filter((event) => event.kind === RELAY_LIST_KIND)
    .toSorted(newerFirst)
    .find(verifyEvent);

/** The relay list in an event; undefined when the event is invalid, has no relays, or is older than `previous`. */
export function relayListFromEvent(event: NostrEvent, previous?: NostrEvent): RelayListDiscovery | undefined {
  if (event.kind !== RELAY_LIST_KIND || !verifyEvent(event)) return undefined;
  if (previous?.pubkey === event.pubkey && newerFirst(event, previous) >= 0) return undefined;
  const relays = parseRelayListTags(event);
  return relays.length > 0 ? { event, relays } : undefined;
}

/** Looks for an account's relay list on the given relays, and reports which of them answered. */
export async function queryRelayListOn(
  pool: ReadingPool,
  author: string,
  relays: readonly string[],
  signal?: AbortSignal,
  options?: RelaySetQueryOptions,
): Promise<RelayListQueryResult> {
  const filter = { kinds: [RELAY_LIST_KIND], authors: [author], limit: 1 };
  const result = await queryRelaySet(pool, relays, [filter], signal, options);
  const event = newestRelayListEvent(result.events.filter(({ pubkey }) => pubkey === author));
  const discovery = event && relayListFromEvent(event);
  return discovery ? { ...result, discovery } : result;
}

export const discoverRelayList = async (
  ...query: Parameters<typeof queryRelayListOn>
): Promise<RelayListDiscovery | undefined> => (await queryRelayListOn(...query)).discovery;

/** Whether an event is newer than the edition of a list that this device last adopted. */
export function isNewerThanSynced(
  event: Pick<NostrEvent, 'id' | 'created_at'>,
  version: { readonly updatedAt: number; readonly eventId?: string },
): boolean {
  if (event.created_at !== version.updatedAt) return event.created_at > version.updatedAt;
  return !version.eventId || event.id < version.eventId;
}
