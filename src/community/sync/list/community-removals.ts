// Screens above this folder that list communities on their own, such as the rail, hear here of those that were left.
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

const listeners = new Listeners<[communityId: CommunityId]>();

/** Calls `listener` once the published list no longer has a community because somebody left it here. */
export const subscribeCommunityRemovals = (listener: (communityId: CommunityId) => void): Release =>
  listeners.subscribe(listener);

export const announceCommunityRemoval = (communityId: CommunityId): void => listeners.notify(communityId);
