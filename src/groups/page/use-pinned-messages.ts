import { useUserBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import { isHex64, type RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useMessagesToShow } from '#src/chat/timeline/list/hidden/use-messages-to-show.ts';
import { useRelayEvents } from '../data/use-relay-events.ts';
import { replacementIdsIn } from '../messages/edited-messages.ts';
import { mergeEventsById } from '../messages/merge-events.ts';
import { groupMessagesKey } from '../messages/message-keys.ts';
import { GROUP_ROOM } from '../messages/room-kinds.ts';
import { useGroupFold } from '../messages/use-group-fold.ts';
import { useRoomEvents } from '../messages/use-room-events.ts';

const FRESH_MS = 60_000;

interface PinnedMessages {
  /** The message in its current version; undefined until it is loaded. */
  readonly messageOf: (ref: string) => TimelineMessage | undefined;
  /** Whether the reader doesn't want to see messages of its author. */
  readonly isHidden: (ref: string) => boolean;
}

/** The messages that are pinned by their id in a group. Most are older than the loaded ones, so they are requested. */
export function usePinnedMessages(relayUrl: RelayUrl, groupId: string, refs: readonly string[]): PinnedMessages {
  const roomEvents = useRoomEvents(groupMessagesKey(relayUrl, groupId));
  const ids = refs.filter(isHex64).toSorted();
  const read = (part: string, wanted: readonly string[], filter: NostrFilter) => ({
    queryKey: ['nip29', part, relayUrl, groupId, ...wanted],
    relay: relayUrl,
    filter: wanted.length > 0 ? filter : undefined,
    freshMs: FRESH_MS,
  });
  const { data: pinned } = useRelayEvents(read('pinned', ids, { ids }));
  // An edited message has a new id, but its pin still refers to the old one.
  const present = new Set([...(pinned ?? []), ...roomEvents].map(({ id }) => id));
  const gone = pinned ? ids.filter((id) => !present.has(id)) : [];
  const { data: deletions = [] } = useRelayEvents(
    read('pinned-deletions', gone, { kinds: [DELETION_KIND], '#e': gone }),
  );
  const newIds = [...new Set(replacementIdsIn(deletions))].toSorted();
  const { data: replacements = [] } = useRelayEvents(read('pinned-edited', newIds, { ids: newIds, '#h': [groupId] }));
  const events = mergeEventsById([...(pinned ?? []), ...replacements, ...roomEvents]);
  const { currentIdOf, messages } = useGroupFold(relayUrl, groupId, events, GROUP_ROOM.messages);
  const byId = new Map<string, TimelineMessage>(
    [...(pinned ?? []), ...messages].map((message) => [message.id, message]),
  );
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
