import { useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import { isReturnVisit } from '#src/core/sync/return-visit.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import type { Community } from '#src/community/protocol/types.ts';
import {
  type HeldAuthors,
  heldAuthors,
  holdBack,
  isHeld,
  subscribeHeldAuthors,
} from '#src/community/sync/control/planes/held-authors.ts';
import type { SightingsRecord } from '#src/community/sync/store/sightings/fold-sightings.ts';
import { getChannelSightings, subscribeSightings } from '#src/community/sync/store/sightings/sightings.ts';
import { foldOnce } from './fold-once.ts';

const NOBODY: SightingsRecord['authors'] = {};

/**
 * Stands in for the member list until it is there. Authors count if this device has shown them as members before. Loading
 * the list from the device takes longer than showing the first messages. And a device that comes back can learn of new
 * keys before it gets their first list: then the others wait some seconds for it.
 */
export function useExpectedMembers(
  community: Community | undefined,
  { isLoaded, isSettled }: { readonly isLoaded: boolean; readonly isSettled: boolean },
): GivenRoots | undefined {
  const isNeeded = community?.rootEpoch !== 0n && (!isLoaded || (!isSettled && isReturnVisit()));
  const idHex = isNeeded ? community?.idHex : undefined;
  const self = useCurrentUser().user?.pubkey;
  const seen = useSyncExternalStore(subscribeSightings, () => idHex && (getChannelSightings(idHex)?.authors ?? NOBODY));
  const held = useSyncExternalStore(subscribeHeldAuthors, () => idHex && heldAuthors(idHex));
  if (!idHex || !seen || !held || (isLoaded && seen === NOBODY)) return undefined;
  return expectedAmong(seen, self, isLoaded ? idHex : undefined, held);
}

const expectedAmong = foldOnce(
  (
    seen: SightingsRecord['authors'],
    self: Pubkey | undefined,
    awaitedIn: CommunityId | undefined,
    held: HeldAuthors,
  ): GivenRoots => ({
    get: () => undefined,
    has: (author) => author === self || seen[author] !== undefined,
    isOpen: () => true,
    isAwaited(author) {
      if (awaitedIn === undefined) return true;
      holdBack(awaitedIn, author, true);
      return isHeld(held, author);
    },
  }),
);
