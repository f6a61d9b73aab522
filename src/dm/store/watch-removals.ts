import { onBlockedUserSeen } from '#src/core/blocklist/blocklist.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onEventsPurged } from '#src/community/sync/store/local/purge-event.ts';
import { dropFromChatSnapshots, purgeAuthorFromChatSnapshots } from '../snapshots/chat-snapshots.ts';
import { scrubDmListPreviews } from '../snapshots/list-snapshot.ts';
import { purgeBlockedAuthorRows } from './purge-rows.ts';

/** What leaves the device leaves every copy of it: messages that were removed, and the words of blocked people. */
export function watchRemovals(self: Pubkey): Release {
  const releases = [
    onEventsPurged(async (ids) => dropFromChatSnapshots(ids)),
    onBlockedUserSeen((author) => {
      scrubDmListPreviews(author);
      purgeAuthorFromChatSnapshots(author);
      purgeBlockedAuthorRows(self, author).catch(() => {}); // The next time that somebody meets them.
    }),
  ];
  return () => {
    for (const release of releases) release();
  };
}
