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

/** If a known message doesn't appear within this time, the list will never contain it. */
const CATCH_UP_MS = 2_000;

interface ReadChannel {
  readonly id: ChannelId | undefined;
  /** Oldest first. */
  readonly entries: readonly TimelineEntry[];
  /** Messages by people who may have been locked out. They aren't new to the reader. */
  readonly doubtfulIds?: ReadonlySet<string> | undefined;
  readonly hasOlder: boolean;
  /** Whether the list ends before the latest message. */
  readonly hasNewer: boolean;
  /** Whether relays are still being queried for messages that the user missed. */
  readonly isSyncing: boolean;
}

/** Marks a channel as read while it is visible. Returns the id of the first message that is new in this visit. */
export function useReadMarks(channel: ReadChannel): string | undefined {
  const { doubtfulIds, entries, hasNewer, hasOlder, id, isSyncing } = channel;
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

  // Only visible entries, because the divider would disappear with a hidden one.
  const rows = useShownEntries(entries)
    .map((entry) => ({
      id: entry.type === 'chat' ? entry.message.id : entry.id,
      createdAt: entry.createdAt,
      author: entryAuthor(entry),
    }))
    .filter((row) => !doubtfulIds?.has(row.id));
  // The divider's position is determined once per visit, so this waits until everything is loaded.
  const isComplete = !isSyncing && (!isBehind || isStuck);
  return useUnreadDividerId(tavrineChannelReadKey(id ?? ''), isComplete ? rows : [], me, hasOlder);
}
