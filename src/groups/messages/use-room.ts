import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { groupScope } from '#src/core/names/wire-scopes.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { shareRowsById } from '#src/chat/timeline/fold/share-rows.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { chatSnapshotKey, dropFromChatSnapshots, readChatSnapshot } from '#src/dm/snapshots/chat-snapshots.ts';
import { useGatheredScopes } from '../data/use-gathered-scopes.ts';
import { useGroup } from '../data/use-group.ts';
import { followRoom } from './follow-room.ts';
import { historyKey } from './message-keys.ts';
import { type History, loadOlder, UNREAD } from './older-pages.ts';
import { addEvents, cachedEvents, messagesIn, readRoom, type Room, withdrawEvent } from './room-events.ts';
import type { RoomState } from './types.ts';
import { useSendStatus } from './use-send-status.ts';
import { useSharedState } from './use-shared-state.ts';

const NO_EVENTS: readonly TimelineMessage[] = [];
const STALE_MS = 10_000;
/** How late a message can come that waits for nobody's network. */
const LATE_SECS = 600;

export interface OpenRoom extends RoomState {
  /** Everything that happens there, oldest first. */
  readonly events: readonly TimelineMessage[];
  readonly addEvents: (events: readonly TimelineMessage[]) => void;
  /** The relay has sent its newest messages. */
  readonly isCurrent: boolean;
}

/** What the device has of a group, kept current for as long as somebody looks at it. */
export function useRoom(room: Room): OpenRoom {
  const { groupId, kinds, queryKey, relayUrl } = room;
  const queryClient = useQueryClient();
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const viewer = useCurrentUser().user?.pubkey;
  const isMember = useGroup(relayUrl, groupId).data?.members.some((member) => member === viewer) ?? false;
  const history = useSharedState(historyKey(relayUrl, groupId), UNREAD);
  const saidKinds = [...kinds.messages, ...kinds.replies];
  const unsent = useSendStatus(relayUrl, groupId, saidKinds);

  const cached = () => cachedEvents(queryClient, queryKey);
  const add = (events: readonly TimelineMessage[]) => addEvents(queryClient, queryKey, events);
  const changeHistory = (fields: Partial<History>) => history.change((current) => ({ ...current, ...fields }));

  const readUntilSecs = useRef<number>(undefined);
  const { data: events = NO_EVENTS, isLoading } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey,
    queryFn: async ({ signal }) => {
      const nowSecs = nowSeconds();
      const found = await readRoom(await eventStore, room, cached, { signal, readUntilSecs: readUntilSecs.current });
      readUntilSecs.current = nowSecs - LATE_SECS;
      return found;
    },
    initialData: () => rowsOfLastVisit(room, viewer),
    initialDataUpdatedAt: 0,
    staleTime: STALE_MS,
    structuralSharing: shareRowsById,
  });
  const [lastVisitSecs] = useState(() => {
    // Before the relay has answered, the page may have had some messages without others.
    const rows = history.value.state === 'answered' ? events : (rowsOfLastVisit(room, viewer) ?? NO_EVENTS);
    return messagesIn(rows, room).at(-1)?.created_at;
  });
  // Most of what the device gets is on the page already.
  useGatheredScopes((scopes) => {
    if (scopes.has(groupScope(groupId))) void queryClient.invalidateQueries({ queryKey });
  });

  const follow = useEffectEvent(() => {
    changeHistory({ state: 'asking' });
    return followRoom({ eventStore, nostr }, room, {
      lastVisitSecs,
      onEvents: add,
      onAnswer: (hasOlder) =>
        // Whoever has scrolled up knows better.
        changeHistory({ state: 'answered', ...(history.get().cursor === undefined && { hasMore: hasOlder }) }),
      onLost: () => changeHistory({ state: 'lost' }),
      onGap: (cursor) => changeHistory({ cursor, hasMore: true }),
    });
  });
  const stopFollowing = useRef<Release>(undefined);
  useEffect(() => {
    stopFollowing.current = follow();
    return () => stopFollowing.current?.();
  }, [nostr, relayUrl, groupId, kinds, viewer]);
  const askAsMember = useEffectEvent(() => {
    // Before, the relay may have kept everything from them.
    if (history.get().state === 'asking' || cached().length > 0) return;
    stopFollowing.current?.();
    stopFollowing.current = follow();
  });
  useEffect(() => {
    if (isMember) askAsMember();
  }, [isMember]);

  const readKinds = useRef(kinds);
  useEffect(() => {
    if (readKinds.current === kinds) return;
    readKinds.current = kinds;
    readUntilSecs.current = undefined;
    void queryClient.invalidateQueries({ queryKey });
  }, [queryClient, queryKey, kinds]);

  const isEmpty = !isLoading && events.length === 0;
  const { hasMore, isLoadingOlder, state } = history.value;
  // There are no first rows that would say that the page stands.
  const standsEmpty = isEmpty && state !== 'asking';
  useEffect(() => {
    if (standsEmpty) markBootSettled();
  }, [standsEmpty]);

  return {
    events,
    addEvents: add,
    isLoading: isLoading || (events.length === 0 && state === 'asking'),
    isCurrent: state === 'answered',
    syncFailed: state === 'lost',
    hasMore,
    isLoadingOlder,
    loadOlder: () => loadOlder({ eventStore, nostr, queryClient }, room, { get: history.get, change: changeHistory }),
    latestSecs: () => cached().findLast(({ kind }) => saidKinds.includes(kind))?.created_at,
    status: unsent.status,
    insertOptimistic(event: NostrEvent) {
      unsent.markPending(event.id);
      add([event]);
    },
    markSent(id) {
      unsent.markSent(id);
      // The other tabs have it in the store now.
      announceWireScopes([groupScope(groupId)]);
    },
    markFailed: (id) => void unsent.markFailed(id),
    removeOptimistic(id) {
      const discard = async () => {
        const forgetting = eventStore.then((store) => store.remove([{ ids: [id] }], { relay: relayUrl }));
        await Promise.allSettled([unsent.discard(id), forgetting]);
        dropFromChatSnapshots([id]);
        withdrawEvent(queryClient, queryKey, id);
      };
      void discard();
    },
  };
}

/** They are there before the device's database has answered. */
function rowsOfLastVisit({ groupId, relayUrl }: Room, viewer: string | undefined): TimelineMessage[] | undefined {
  const rows = readChatSnapshot<TimelineMessage>(chatSnapshotKey.nip29(viewer, relayUrl, groupId)) ?? [];
  const own = rows.filter(({ tags }) => tags.some(([name, value]) => name === 'h' && value === groupId));
  return own.length > 0 ? own : undefined;
}
