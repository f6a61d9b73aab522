import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { chatSnapshotKey, usePersistChatSnapshot } from '#src/dm/snapshots/chat-snapshots.ts';
import { foldGroupTimeline } from '../model/fold-group-timeline.ts';
import { mergeEventsById, withRelated } from './merge-events.ts';
import { relatedKey, velkMessagesKey } from './message-keys.ts';
import { type VelkChannelKind, velkRoom } from './room-kinds.ts';
import type { VelkMessages } from './types.ts';
import { useRoom } from './use-room.ts';
import { useSharedState } from './use-shared-state.ts';

const NONE: readonly TimelineMessage[] = [];
const TIMEOUT_MS = 8_000;
const THREAD_LIMIT = 500;
const CHANGES_LIMIT = 300;

/** A channel of a workspace server: its messages with edits and deletions applied, and its threads. */
export function useVelkMessages(relayUrl: RelayUrl, channelId: string, kind: VelkChannelKind = {}): VelkMessages {
  const { nostr } = useNostr();
  const viewer = useCurrentUser().user?.pubkey;
  const kinds = velkRoom(kind);
  const { addEvents, events, isCurrent, ...room } = useRoom({
    relayUrl,
    groupId: channelId,
    kinds,
    queryKey: velkMessagesKey(relayUrl, channelId),
  });
  // Separately loaded threads can be much older than the list. Among its events they would hide the gap in between.
  const related = useSharedState(relatedKey(relayUrl, channelId), NONE);
  const raw = withRelated(events, related.value);
  const said = [...kinds.messages, ...kinds.replies];
  const fold = foldGroupTimeline(raw, said);
  const listed = new Set(events.map(({ id }) => id));
  const timeline = raw === events ? fold.timeline : fold.timeline.filter(({ id }) => listed.has(id));
  usePersistChatSnapshot(chatSnapshotKey.nip29(viewer, relayUrl, channelId), timeline, isCurrent);

  const threadRepliesFor = (rootId: string) => fold.repliesByRoot.get(rootId) ?? NONE;
  return {
    ...room,
    ...fold,
    timeline,
    raw,
    threadRepliesFor,
    replyCountFor: (rootId) => threadRepliesFor(rootId).length,
    async fetchThread(rootId) {
      const filters = [
        { kinds: kinds.messages, '#h': [channelId], ids: [rootId] },
        { kinds: said, '#h': [channelId], '#e': [rootId], limit: THREAD_LIMIT },
        { kinds: kinds.changes, '#h': [channelId], '#e': [rootId], limit: CHANGES_LIMIT },
        { kinds: [DELETION_KIND], '#e': [rootId], limit: CHANGES_LIMIT },
      ];
      const found = await nostr
        .relay(relayUrl)
        .query(filters, { timeoutMs: TIMEOUT_MS })
        .catch(() => NONE); // The thread is then shown as stored on the device.
      related.change((known) => mergeEventsById([...known, ...found]));
    },
    mergeEvents: addEvents,
  };
}
