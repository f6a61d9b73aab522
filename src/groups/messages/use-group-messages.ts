import { skipToken, useQuery } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { chatSnapshotKey, usePersistChatSnapshot } from '#src/dm/snapshots/chat-snapshots.ts';
import { mergeEventsById } from './merge-events.ts';
import { focusKey, groupMessagesKey } from './message-keys.ts';
import { GROUP_ROOM } from './room-kinds.ts';
import type { GroupMessages } from './types.ts';
import { useGroupFold } from './use-group-fold.ts';
import { useRoom } from './use-room.ts';

/** The messages in the page's address. */
export interface GroupFocus {
  readonly messageId?: string | undefined;
  readonly threadRoot?: string | undefined;
}

const NONE: readonly TimelineMessage[] = [];
const TIMEOUT_MS = 8_000;

/** The messages of a relay group, including those in the page's address, however old they are. */
export function useGroupMessages(relayUrl: RelayUrl, groupId: string, focus?: GroupFocus): GroupMessages {
  const viewer = useCurrentUser().user?.pubkey;
  const {
    addEvents: _,
    events,
    isCurrent,
    isLoading,
    ...room
  } = useRoom({
    relayUrl,
    groupId,
    kinds: GROUP_ROOM,
    queryKey: groupMessagesKey(relayUrl, groupId),
  });
  const focused = useFocusedMessages(relayUrl, groupId, focus);
  const { currentIdOf, messages } = useGroupFold(
    relayUrl,
    groupId,
    focused.events.length > 0 ? mergeEventsById([...focused.events, ...events]) : events,
    GROUP_ROOM.messages,
  );
  usePersistChatSnapshot(
    chatSnapshotKey.nip29(viewer, relayUrl, groupId),
    messages,
    isCurrent && focused.events.length === 0,
  );
  return { ...room, data: messages, currentIdOf, isLoading: isLoading || focused.isLoading };
}

function useFocusedMessages(relayUrl: RelayUrl, groupId: string, { messageId, threadRoot }: GroupFocus = {}) {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const ids = [...new Set([threadRoot, messageId])].flatMap((id) => id || []);
  const filter = { kinds: GROUP_ROOM.messages, '#h': [groupId], ids, limit: ids.length };
  const stored = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: focusKey(relayUrl, groupId, ids),
    queryFn:
      ids.length > 0
        ? async ({ signal }): Promise<readonly TimelineMessage[]> => {
            const deletions = { kinds: GROUP_ROOM.changes, '#e': ids };
            return (await eventStore).query([filter, deletions], { relay: relayUrl, signal });
          }
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
  });
  const known = stored.data ?? NONE;
  const missing = stored.data ? ids.filter((id) => !known.some((event) => event.id === id)) : [];
  const { data: fetched = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: [...focusKey(relayUrl, groupId, missing), 'relay'],
    queryFn:
      missing.length > 0
        ? async ({ signal }): Promise<readonly TimelineMessage[]> =>
            nostr.relay(relayUrl).query([{ ...filter, ids: missing }], { signal, timeoutMs: TIMEOUT_MS })
        : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
  });
  return { events: fetched.length > 0 ? [...known, ...fetched] : known, isLoading: stored.isLoading };
}
