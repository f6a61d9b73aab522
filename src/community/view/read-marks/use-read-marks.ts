import type { ChannelId } from '#src/core/contracts/ids.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { entryAuthor } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import { useShownEntries } from '#src/chat/timeline/list/hidden/use-shown-entries.ts';
import { useUnreadDividerId } from '#src/chat/read-marks/use-unread-divider-id.ts';
import { useCommunityPage } from '../community-page.ts';
import { useCommunityUnread } from './unread-context.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';

/** What is known to have come shows within this time, or the list will never have it. */
const CATCH_UP_MS = 2_000;

interface ReadChannel {
  readonly id: ChannelId | undefined;
  /** Oldest first. */
  readonly entries: readonly TimelineEntry[];
  readonly hasOlder: boolean;
  /** The list ends somewhere in the history. */
  readonly hasNewer: boolean;
  /** The relays are still being asked for what came while the reader was away. */
  readonly isSyncing: boolean;
}

/** Marks a channel as read while somebody looks at it, and says where the new messages of this visit begin. */
export function useReadMarks({ entries, hasNewer, hasOlder, id, isSyncing }: ReadChannel): string | undefined {
  const { me } = useCommunityPage();
  const { byChannel, markRead } = useCommunityUnread();
  const newestSecs = hasNewer ? 0 : (entries.at(-1)?.createdAt ?? 0);
  const latestSecs = (id && byChannel.get(id)?.latest) ?? 0;
  const isBehind = !hasNewer && latestSecs > newestSecs;
  const isStuck = useDelayedFlag(isBehind, CATCH_UP_MS);

  const readSecs = isStuck ? latestSecs : newestSecs;
  useWhenSeen(`${id} ${readSecs}`, () => {
    if (id) markRead(id, readSecs);
  });

  // One that isn't shown would take the divider with it.
  const rows = useShownEntries(entries).map((entry) => ({
    id: entry.type === 'chat' ? entry.message.id : entry.id,
    createdAt: entry.createdAt,
    author: entryAuthor(entry),
  }));
  // The place is found once a visit, so not before everything is there.
  const isComplete = !isSyncing && (!isBehind || isStuck);
  return useUnreadDividerId(tavrineChannelReadKey(id ?? ''), isComplete ? rows : [], me, hasOlder);
}
