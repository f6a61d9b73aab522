import { useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { GivenRoots } from '#src/community/protocol/guestbook/given-roots.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { SightingsRecord } from '#src/community/sync/store/sightings/fold-sightings.ts';
import { getChannelSightings, subscribeSightings } from '#src/community/sync/store/sightings/sightings.ts';
import { foldOnce } from './fold-once.ts';

const NOBODY: SightingsRecord['authors'] = {};

/**
 * Stands in for the member list until it has been loaded from the device, which takes longer than showing the first
 * messages: authors count if this device has shown them as members before. `undefined` with `isLoaded`.
 */
export function useExpectedMembers(community: Community | undefined, isLoaded: boolean): GivenRoots | undefined {
  const idHex = isLoaded || community?.rootEpoch === 0n ? undefined : community?.idHex;
  const self = useCurrentUser().user?.pubkey;
  const seen = useSyncExternalStore(subscribeSightings, () => idHex && (getChannelSightings(idHex)?.authors ?? NOBODY));
  return seen && expectedAmong(seen, self);
}

const expectedAmong = foldOnce((seen: SightingsRecord['authors'], self: Pubkey | undefined): GivenRoots => ({
  get: () => undefined,
  has: (author) => author === self || seen[author] !== undefined,
  isOpen: () => true,
  isAwaited: () => true,
}));
