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

/** Sees to it that nothing of an account's communities stays in memory when it is left. */
export const startCommunityStores = (): Release => registerExitReset('community stores', resetCommunityStores);

/** Memory only; the stores keep what they have. */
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
