import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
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
/** How late a message can arrive if its author is online. */
const LATE_SECS = 600;

export interface OpenRoom extends RoomState {
  /** All events of the group, oldest first. */
  readonly events: readonly TimelineMessage[];
  readonly addEvents: (events: readonly TimelineMessage[]) => void;
  /** Whether the relay has sent its newest messages. */
  readonly isCurrent: boolean;
}

/** The events of a group on this device, kept up to date while the group is open. */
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
    // Until the relay has answered, there may be gaps between the cached messages.
    const rows = history.value.state === 'answered' ? events : (rowsOfLastVisit(room, viewer) ?? NO_EVENTS);
    return messagesIn(rows, room).at(-1)?.created_at;
  });
  // Combined, because the page already has most events that are stored.
  useGatheredScopes((scopes) => {
    if (scopes.has(groupScope(groupId))) void queryClient.invalidateQueries({ queryKey });
  });

  const follow = useEffectEvent(() => {
    changeHistory({ state: 'asking' });
    return followRoom({ eventStore, nostr }, room, {
      lastVisitSecs,
      onEvents: add,
      onAnswer: (hasOlder) =>
        // If the user has scrolled up, the current value is more accurate.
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
    // Before the user was a member, the relay may have withheld everything.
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
  // The timeline reports that the page is ready when it renders rows. Without any, this does.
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
      // Other tabs can now read it from the store.
      announceWireScopes([groupScope(groupId)]);
    },
    markFailed: (id) => void unsent.markFailed(id),
    removeOptimistic(id) {
      const discard = async () => {
        const forgetting = eventStore.then((store) => store.remove([{ ids: [id] }], { relay: relayUrl }));
        await Promise.allSettled([unsent.discard(id), forgetting]);
        void dropFromChatSnapshots([id]);
        withdrawEvent(queryClient, queryKey, id);
      };
      void discard();
    },
  };
}

/** Available immediately, before the device's database has answered. */
function rowsOfLastVisit({ groupId, relayUrl }: Room, viewer: Pubkey | undefined): TimelineMessage[] | undefined {
  const rows = readChatSnapshot<TimelineMessage>(chatSnapshotKey.nip29(viewer, relayUrl, groupId)) ?? [];
  const groupRows = rows.filter(({ tags }) => tags.some(([name, value]) => name === 'h' && value === groupId));
  return groupRows.length > 0 ? groupRows : undefined;
}
