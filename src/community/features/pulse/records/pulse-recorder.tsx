import { useContext, useEffect, useEffectEvent } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { presenceLooksLive, presenceStates } from '#src/community/admin/presence/presence-states.ts';
import { ChannelCallsContext } from '#src/community/view/channel/channel-calls.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { watchedRooms } from '../watched-rooms.ts';
import { startPulseRecorder } from './start-pulse-recorder.ts';

/**
 * Records activity for the statistics while the page is open. Only the community that this deployment is configured for
 * shares who is online. Waits until calls are known, as the record would otherwise show nobody in voice.
 */
export function PulseRecorder(): null {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const store = useEventStore();
  const calls = useContext(ChannelCallsContext);
  const { channels, community, control, members } = useCommunityPage();
  const rooms = watchedRooms(channels, control, user?.pubkey);
  const isActive =
    calls.isKnown &&
    user &&
    community &&
    control &&
    isConfiguredCommunity(community.idHex) &&
    !control.banned.has(user.pubkey);
  // A change of the keys or voice channels starts a new record.
  const run = isActive
    ? [user.pubkey, community.idHex, community.rootEpoch, ...rooms.map(({ current }) => current.group.pk)].join()
    : undefined;

  const memberSet = useEffectEvent((): ReadonlySet<string> => new Set(members));
  const takeSample = useEffectEvent(() => {
    const present = memberSet();
    return {
      healthy:
        navigator.onLine &&
        community !== undefined &&
        user !== undefined &&
        presenceLooksLive(community.idHex, user.pubkey),
      online: new Set([...presenceStates().keys()].filter((person) => present.has(person))),
      rooms: new Map(rooms.map((room) => [room.idHex, new Set(calls.membersOf(room, members))])),
      members: present.size || undefined,
    };
  });
  const start = useEffectEvent(() => {
    if (!user || !community) return undefined;
    const watches = rooms.map((room) => calls.watch(community, room, () => {}));
    const access = { community, pool, store, user };
    const stop = startPulseRecorder({ access, rooms, takeSample: () => takeSample(), members: () => memberSet() });
    return () => {
      stop();
      for (const release of watches) release();
    };
  });
  useEffect(() => (run === undefined ? undefined : start()), [run]);
  return null;
}
