// For tests: the page of a member who comes back with the community's first keys and former relays.
import { QueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { WebSocket } from 'ws';
import { nowMs } from '#src/core/clock.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { FixtureMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { watchForNewKeys } from '#src/community/sync/wire/check-keys.ts';
import { userOf } from '../admin-device.fixture.ts';
import { useChannelRekeyWatch, useKeyNews, useRootRekeyWatch } from '../keys/use-key-watch.ts';
import { useFollowRelays } from './use-follow-relays.ts';

export interface ReturningMember {
  /** All lists of relays that the account has used for the community since. */
  readonly relays: ReadonlySet<string>;
  readonly rootEpoch: () => bigint | undefined;
  readonly leave: () => Promise<void>;
}

/** `home`: has the account's lists. */
export async function comeBack(member: FixtureMember, known: Community, home: RelayUrl): Promise<ReturningMember> {
  signIn(member);
  const queryClient = new QueryClient();
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, ((url) => new WebSocket(url)) as OpenSocket);
  const current = joinMaterialFromCommunity(known, { relays: known.relays });
  const entry = { community_id: known.idHex, current, added_at: nowMs() - 60_000 };
  await mutateCommunityList({ pool, queryClient, relays: [home], user: userOf(member) }, { type: 'add', entry });
  const relays = new Set<string>();
  let rootEpoch: bigint | undefined;
  function CommunityScreen(): null {
    const { nostr } = useNostr();
    const community = useCommunity(known.idHex);
    useEffect((): Release | undefined => community && watchForNewKeys(nostr, [community]), [nostr, community]);
    useKeyNews(community);
    useRootRekeyWatch(community, { isOpen: true });
    useChannelRekeyWatch(community, { isOpen: true });
    useControlState(community);
    useFollowRelays(community);
    if (community) relays.add(community.relays.join());
    rootEpoch = community?.rootEpoch;
    return null;
  }
  const close = showScreen(
    <AppContext value={settingsOf({ appRelays: [home] })}>
      <CommunityScreen />
    </AppContext>,
    queryClient,
  );
  return {
    relays,
    rootEpoch: () => rootEpoch,
    leave: async () => {
      close();
      await runExitResets();
      await pool.close();
    },
  };
}
