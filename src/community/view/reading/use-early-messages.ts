import { useEffect, useEffectEvent } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { registerStreamAuthKeys, showStreams } from '#src/core/relay/stream-auth.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { channelFromKeys } from '#src/community/sync/channels/build-channel-list.ts';
import { secretStreamKeys } from '#src/community/sync/channels/living-streams.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';

const loadKeyCheck = lazyModule('following', () => import('#src/community/sync/wire/check-keys.ts'));
const loadRounds = lazyModule('following', () => import('#src/community/sync/history/sync-channel-round.ts'));

const NEWEST_PAGE = { bridgePages: 1, olderPages: 0, inBackground: false };

/**
 * On the first visit, the channels aren't known until the control entries have arrived. This requests the messages of
 * the channel that will open at the same time, because its address can be derived from the community's keys.
 */
export function useEarlyMessages(community: Community | undefined, channelIdHex: ChannelId | undefined): void {
  const { nostr } = useNostr();
  const read = useEffectEvent(async (idHex: ChannelId, signal: AbortSignal) => {
    if (!community || (await loadFoldedControlState(community.idHex)) || signal.aborted) return;
    const channel = channelFromKeys(community, idHex);
    const keys = secretStreamKeys(channel);
    signal.addEventListener('abort', showStreams(keys.map(({ pk }) => pk)));
    registerStreamAuthKeys(keys, community.relays);
    const [{ watchOpenCommunity }, { syncChannelRound }] = await Promise.all([loadKeyCheck(), loadRounds()]);
    if (signal.aborted) return;
    signal.addEventListener('abort', watchOpenCommunity(nostr, community));
    await syncChannelRound({ nostr, community, channel }, signal, NEWEST_PAGE);
  });
  // A stable key, because the community list is loaded several times and returns a new object each time.
  const address = community && `${community.idHex} ${community.rootEpoch}`;
  useEffect(() => {
    if (address === undefined || channelIdHex === undefined) return undefined;
    const visit = new AbortController();
    read(channelIdHex, visit.signal).catch(() => {}); // The open channel requests them again.
    return () => visit.abort();
  }, [address, channelIdHex]);
}
