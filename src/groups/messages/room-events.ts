// The events of one group on the device and in the query cache.
import type { QueryClient } from '@tanstack/react-query';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { withoutAhead } from '../data/dated-ahead.ts';
import { mergeEventsById } from './merge-events.ts';
import { ABOUT_KINDS, type RoomKinds } from './room-kinds.ts';

export interface Room {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly kinds: RoomKinds;
  /** The key of the group's events in the query cache. */
  readonly queryKey: readonly unknown[];
}

type Events = readonly TimelineMessage[];

const NONE: Events = [];

export const cachedEvents = (queryClient: QueryClient, queryKey: readonly unknown[]): Events =>
  queryClient.getQueryData<Events>(queryKey) ?? NONE;

export const messagesIn = (events: Events, { kinds }: Pick<Room, 'kinds'>): TimelineMessage[] =>
  events.filter(({ kind }) => kinds.messages.includes(kind));

/** Returns the events that are new. */
export function addEvents(queryClient: QueryClient, queryKey: readonly unknown[], events: Events): Events {
  const known = cachedEvents(queryClient, queryKey);
  const ids = new Set(known.map(({ id }) => id));
  const fresh = withoutAhead(events).filter(({ id }) => !ids.has(id));
  if (fresh.length > 0) queryClient.setQueryData<Events>(queryKey, mergeEventsById([...known, ...fresh]));
  return fresh;
}

/** Delete the event from the device first, otherwise it comes back. */
export function withdrawEvent(queryClient: QueryClient, queryKey: readonly unknown[], id: string): void {
  queryClient.setQueryData<Events>(queryKey, (known) => known?.filter((event) => event.id !== id));
  // A read that is still running may contain it.
  void queryClient.invalidateQueries({ queryKey });
}

interface RoomReading {
  /** The cache contains everything up to this time. */
  readonly readUntilSecs: number | undefined;
  readonly signal: AbortSignal;
}

/** The cached events, together with the device's newest messages and everything since the oldest of them. */
export async function readRoom(
  store: EventStore,
  room: Room,
  cached: () => Events,
  { readUntilSecs, signal }: RoomReading,
): Promise<Events> {
  const { groupId, kinds, relayUrl } = room;
  const read = (filters: readonly NostrFilter[]) =>
    store.query(
      filters.map((filter) => ({ '#h': [groupId], ...filter })),
      { relay: relayUrl, signal },
    );
  const changeKinds = [...kinds.changes, ...ABOUT_KINDS];
  const readAll = async () => {
    const shown = messagesIn(cached(), room);
    const newest = shown.at(-1);
    const messages = await read([
      { kinds: kinds.messages, limit: kinds.pageSize },
      // The device may have received more than one page since the last visit.
      ...(newest ? [{ kinds: kinds.messages, since: newest.created_at }] : []),
    ]);
    const since = oldestDate([...messages, ...shown]);
    return since === undefined ? messages : [...messages, ...(await read([{ kinds: changeKinds, since }]))];
  };
  const found =
    readUntilSecs === undefined
      ? await readAll()
      : await read([{ kinds: [...kinds.messages, ...changeKinds], since: readUntilSecs }]);
  // Events may have arrived during the read.
  return mergeEventsById([...cached(), ...withoutAhead(found)]);
}

export const oldestDate = (events: readonly Pick<TimelineMessage, 'created_at'>[]): number | undefined =>
  events.reduce<number | undefined>((oldest = Infinity, { created_at }) => Math.min(oldest, created_at), undefined);
