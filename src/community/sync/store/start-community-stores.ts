import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { resetControlSnapshotMarks } from './control-snapshot-marks.ts';
import { resetFirstSeen } from './first-seen.ts';
import { resetGuestbookAddresses } from './guestbook-addresses.ts';
import { resetKeptPlanes } from './kept-planes.ts';
import { resetLiveRows } from './live-rows.ts';
import { forgetRemovedMessages } from '#src/core/store/removed-messages.ts';
import { resetParkedWraps } from './parked-wraps.ts';
import { resetSealCache } from './seal-cache.ts';
import { resetSeenWraps } from './seen-wraps.ts';
import { resetStoreRevisions } from './store-revision.ts';

/** Clears all community data from memory on logout. */
export const startCommunityStores = (): Release => registerExitReset('community stores', resetCommunityStores);

/** Clears only memory, not the stores. */
export function resetCommunityStores(): void {
  resetStoreRevisions();
  resetKeptPlanes();
  resetSealCache();
  resetControlSnapshotMarks();
  resetGuestbookAddresses();
  resetFirstSeen();
  resetLiveRows();
  resetParkedWraps();
  resetSeenWraps();
  forgetRemovedMessages();
}
