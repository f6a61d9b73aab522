import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import { isHex64, type RelayUrl } from '#src/core/contracts/ids.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { useRelayEvents } from '../data/use-relay-events.ts';
import { foldGroupMessages } from '../messages/fold-group-messages.ts';
import { groupMessagesKey } from '../messages/message-keys.ts';
import { GROUP_ROOM } from '../messages/room-kinds.ts';
import { useRoomEvents } from '../messages/use-room-events.ts';

const FRESH_MS = 60_000;

interface PinnedMessages {
  /** As it reads now; nothing while it isn't loaded. */
  readonly messageOf: (ref: string) => TimelineMessage | undefined;
  /** The reader wants to see nothing of whoever has written it. */
  readonly isHidden: (ref: string) => boolean;
}

/** What the ids among these pins of a group stand for. Most pins are older than all that is loaded. */
export function usePinnedMessages(relayUrl: RelayUrl, groupId: string, refs: readonly string[]): PinnedMessages {
  const { currentIdOf, messages } = foldGroupMessages(
    useRoomEvents(groupMessagesKey(relayUrl, groupId)),
    GROUP_ROOM.messages,
  );
  const ids = refs.filter(isHex64).toSorted();
  const { data: pinned = [] } = useRelayEvents({
    queryKey: ['nip29', 'pinned', relayUrl, groupId, ...ids],
    relay: relayUrl,
    filter: ids.length > 0 ? { ids } : undefined,
    freshMs: FRESH_MS,
  });
  const byId = new Map<string, TimelineMessage>([...pinned, ...messages].map((message) => [message.id, message]));
  const messageOf = (ref: string) => byId.get(currentIdOf(ref)) ?? byId.get(ref);
  const isBlocked = useUserBlockedPredicate();
  const known = refs.flatMap((ref) => messageOf(ref) ?? []);
  const shown = new Set(useMessagesToShow(known).map(({ id }) => id));
  return {
    messageOf,
    isHidden(ref) {
      const message = messageOf(ref);
      return message !== undefined && (!shown.has(message.id) || isBlocked(message.pubkey));
    },
  };
}
