import type { QueryClient } from '@tanstack/react-query';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { EventStore } from '#src/core/contracts/store.ts';
import { nextPageCursor, olderPageCursor } from './merge-events.ts';
import { addEvents, cachedEvents, messagesIn, oldestDate, type Room } from './room-events.ts';

/** How far a group's history has been read. */
export interface History {
  /** The state of the last request to the relay. */
  readonly state: 'asking' | 'answered' | 'lost';
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  /** The second at which the next request starts; undefined until the user has scrolled up. */
  readonly cursor?: number | undefined;
}

export const UNREAD: History = { state: 'asking', hasMore: true, isLoadingOlder: false };

export interface HistoryAccess {
  readonly get: () => History;
  readonly change: (fields: Partial<History>) => void;
}

interface Sources {
  readonly nostr: RelayPool;
  readonly eventStore: Promise<EventStore>;
  readonly queryClient: QueryClient;
}

const TIMEOUT_MS = 8_000;
const CHANGES_LIMIT = 300;
/** A page can contain nothing new, because the device already has parts of the history. */
const MAX_PAGES = 10;

/**
 * Resolves to the number of added messages. If the relay doesn't answer, they come from the device, and the relay is
 * asked again next time.
 */
export async function loadOlder(sources: Sources, room: Room, history: HistoryAccess): Promise<number> {
  const { hasMore, isLoadingOlder } = history.get();
  if (!hasMore || isLoadingOlder) return 0;
  history.change({ isLoadingOlder: true });
  try {
    return await askRelay(sources, room, history);
  } catch {
    return await readDevice(sources, room);
  } finally {
    history.change({ isLoadingOlder: false });
  }
}

const oldestKnown = ({ queryClient }: Sources, room: Room): number | undefined =>
  olderPageCursor(messagesIn(cachedEvents(queryClient, room.queryKey), room));

async function askRelay(sources: Sources, room: Room, history: HistoryAccess): Promise<number> {
  const { groupId, kinds, queryKey, relayUrl } = room;
  let until = history.get().cursor ?? oldestKnown(sources, room);
  if (until === undefined) return 0;
  history.change({ cursor: until });
  for (let pages = 0; pages < MAX_PAGES && history.get().hasMore; pages++) {
    const filters = [
      { kinds: kinds.messages, '#h': [groupId], until, limit: kinds.pageSize },
      { kinds: kinds.changes, '#h': [groupId], until, limit: CHANGES_LIMIT },
    ];
    const found = await sources.nostr.relay(relayUrl).query(filters, { timeoutMs: TIMEOUT_MS });
    const messages = messagesIn(found, room);
    until = nextPageCursor(messages, until);
    const isLast = messages.length < kinds.pageSize;
    const added = messagesIn(addEvents(sources.queryClient, queryKey, found), room).length;
    // The device may still have messages that the relay has lost or no longer shows.
    const kept = isLast ? await readDevice(sources, room) : 0;
    history.change({ cursor: until, hasMore: !isLast || kept > 0 });
    if (added + kept > 0) return added + kept;
  }
  return 0;
}

/** Never rejects: if the device can't be read, it has no more messages. */
const readDevice = (sources: Sources, room: Room): Promise<number> => readStoredPage(sources, room).catch(() => 0);

async function readStoredPage(sources: Sources, room: Room): Promise<number> {
  const { groupId, kinds, queryKey, relayUrl } = room;
  const until = oldestKnown(sources, room);
  const read = async (filter: NostrFilter) =>
    (await sources.eventStore).query([{ '#h': [groupId], ...filter }], { relay: relayUrl });
  const messages = await read({ kinds: kinds.messages, until, limit: kinds.pageSize });
  // Some of them may have been deleted.
  const changes = await read({ kinds: kinds.changes, since: oldestDate(messages), until });
  return messagesIn(addEvents(sources.queryClient, queryKey, [...messages, ...changes]), room).length;
}
