import { useContext } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import { useUnreadDividerId } from '#src/chat/read-marks/use-unread-divider-id.ts';
import { useWhenSeen } from '#src/chat/read-marks/use-when-seen.ts';
import { entryAuthor } from '#src/chat/timeline/entries/merge-timeline-entries.ts';
import type { TimelineEntry } from '#src/chat/timeline/entries/types.ts';
import { useShownEntries } from '#src/chat/timeline/list/hidden/use-shown-entries.ts';
import { useGroupUnread } from '../following/use-group-unread.ts';

/**
 * Marks a group as read while it is visible, and returns the id of the row where this visit's new messages start. The
 * group's read position also covers its threads.
 */
export function useGroupReadMarks(
  relayUrl: RelayUrl,
  groupId: string,
  entries: readonly TimelineEntry[],
  hasOlder: boolean,
): string | undefined {
  const me = useContext(CurrentUserContext).user?.pubkey;
  const { markRead } = useReadMarker();
  const { byGroup } = useGroupUnread(relayUrl, [groupId]);
  const readKey = groupReadKey(relayUrl, groupId);
  const newestSecs = entries.at(-1)?.createdAt ?? 0;
  const readSecs = newestSecs && Math.max(newestSecs, byGroup.get(groupId)?.latest ?? 0);
  useWhenSeen(`${readKey} ${readSecs}`, () => {
    if (me && readSecs > 0) markRead(readKey, readSecs);
  });
  // Only rows that are shown: the divider would disappear with a hidden one.
  const rows = useShownEntries(entries).map((entry) => ({
    id: entry.type === 'chat' ? entry.message.id : entry.id,
    createdAt: entry.createdAt,
    author: entryAuthor(entry),
  }));
  return useUnreadDividerId(readKey, rows, me, hasOlder);
}
