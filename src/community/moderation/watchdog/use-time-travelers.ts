import { deviceMs } from '#src/core/clock.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useCommunityRecentRumors } from '#src/community/sync/view/unread/use-community-recent-rumors.ts';
import { findTimeTravelers, type TimeTraveler } from './find-time-travelers.ts';

/** Looked for anew with each message that comes. */
export function useTimeTravelers(): readonly TimeTraveler[] {
  const { channels, community, me } = useCommunityPage();
  const { byChannel } = useCommunityRecentRumors(
    community?.idHex,
    channels.map(({ idHex }) => idHex),
  );
  return findTimeTravelers(byChannel, deviceMs(), me);
}
