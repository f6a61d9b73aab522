import { keepPreviousData, skipToken, useQuery } from '@tanstack/react-query';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useDebouncedValue } from '#src/chat/composer/complete/use-debounced-value.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useGroupAdmins } from '../data/use-group-admins.ts';
import type { IsGroupAdmin } from '../model/deleted-events.ts';
import { foldGroupTimeline } from '../model/fold-group-timeline.ts';
import { foldGroupMessages } from './fold-group-messages.ts';
import { mergeEventsById } from './merge-events.ts';
import { groupMessagesKey, searchKey } from './message-keys.ts';
import { GROUP_ROOM } from './room-kinds.ts';
import { useRoomEvents } from './use-room-events.ts';

export interface GroupSearch {
  /** Newest first. */
  readonly results: readonly TimelineMessage[];
  readonly isLoading: boolean;
  /** The text to which the results belong. */
  readonly query: string;
  /** Whether the text is long enough to search for. */
  readonly active: boolean;
}

interface SearchOptions {
  readonly kinds?: readonly number[];
  readonly messagesKey?: readonly unknown[];
}

const NONE: readonly TimelineMessage[] = [];
const MIN_CHARS = 2;
const MAX_RESULTS = 100;
const FRESH_MS = 30_000;
const TIMEOUT_MS = 8_000;

/** Messages that contain a text, among those loaded and those found by the relay. */
export function useGroupSearch(
  relayUrl: RelayUrl,
  groupId: string,
  text: string,
  { kinds = GROUP_ROOM.messages, messagesKey = groupMessagesKey(relayUrl, groupId) }: SearchOptions = {},
): GroupSearch {
  const { nostr } = useNostr();
  const events = useRoomEvents(messagesKey);
  const query = useDebouncedValue(text.trim());
  const active = query.length >= MIN_CHARS;
  const { data: found = NONE, isFetching } = useQuery({
    queryKey: searchKey(relayUrl, groupId, kinds, query),
    queryFn: active
      ? async ({ signal }): Promise<readonly TimelineMessage[]> => {
          const filter = { kinds, '#h': [groupId], search: query, limit: MAX_RESULTS };
          return nostr.relay(relayUrl).query([filter], { signal, timeoutMs: TIMEOUT_MS });
        }
      : skipToken,
    staleTime: FRESH_MS,
    networkMode: 'always',
    retry: false,
    placeholderData: keepPreviousData,
  });
  const isAdmin = useGroupAdmins(relayUrl, groupId);
  const wanted = query.toLowerCase();
  const results = active
    ? standingMessages(mergeEventsById([...found, ...events]), kinds, isAdmin)
        .filter(({ content }) => content.toLowerCase().includes(wanted))
        .slice(-MAX_RESULTS)
        .toReversed()
    : NONE;
  return { results, isLoading: active && isFetching && results.length === 0, query, active };
}

/** The current versions of all messages, including those in threads. */
function standingMessages(
  events: readonly TimelineMessage[],
  kinds: readonly number[],
  isAdmin: IsGroupAdmin,
): TimelineMessage[] {
  const { repliesByRoot, timeline } = foldGroupTimeline(events, kinds);
  const edited = new Map([timeline, ...repliesByRoot.values()].flat().map((message) => [message.id, message]));
  return foldGroupMessages(events, kinds, { isAdmin }).messages.flatMap(({ id }) => edited.get(id) ?? []);
}
