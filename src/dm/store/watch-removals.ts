import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { DM_TENANT_PREFIX } from '#src/core/names/databases.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { onAuthorPurged } from '#src/community/sync/store/local/purge-author.ts';
import { onEventsPurged } from '#src/community/sync/store/local/purge-event.ts';
import { dropFromChatSnapshots, purgeAuthorFromChatSnapshots } from '../snapshots/chat-snapshots.ts';
import { scrubDmListPreviews } from '../snapshots/list-snapshot.ts';
import { purgeBlockedAuthorRows } from './purge-rows.ts';

/** Removes deleted messages and texts of blocked users from all copies on this device, such as snapshots. */
export function watchRemovals(): Release {
  const releases = [
    onEventsPurged(dropFromChatSnapshots),
    onAuthorPurged(async (author) => {
      await Promise.all([scrubDmListPreviews(author), purgeAuthorFromChatSnapshots(author)]);
      return purgeFromAllAccounts(author);
    }),
  ];
  return () => {
    for (const release of releases) release();
  };
}

async function purgeFromAllAccounts(author: Pubkey): Promise<Rumor[]> {
  const tenants = (await getLocalDb().tenantIds()).filter((id) => id.startsWith(DM_TENANT_PREFIX));
  const accounts = tenants.map((id) => id.slice(DM_TENANT_PREFIX.length) as Pubkey);
  return (await Promise.all(accounts.map((account) => purgeBlockedAuthorRows(account, author)))).flat();
}
