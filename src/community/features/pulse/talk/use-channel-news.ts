import { useEffect, useSyncExternalStore } from 'react';
import { channelSyncTopic } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { getSyncTopicState, subscribeSyncTopic, wantSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { setChannelSyncContext } from '#src/community/sync/history/channel-contexts.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** Fetches the newest messages of these channels. Returns whether some are still loading. */
export function useChannelNews(channels: readonly CommunityChannel[]): boolean {
  const { nostr } = useNostr();
  const { community } = useCommunityPage();
  useEffect(() => {
    if (!community) return undefined;
    const releases = channels.flatMap((channel) => [
      setChannelSyncContext(channel.idHex, { nostr, community, channel }),
      wantSyncTopic(channelSyncTopic(channel.idHex), 'background'),
    ]);
    return () => releases.forEach((release) => release());
  }, [channels, community, nostr]);
  return useSyncExternalStore(
    (onChange) => {
      const releases = channels.map(({ idHex }) => subscribeSyncTopic(channelSyncTopic(idHex), onChange));
      return () => releases.forEach((release) => release());
    },
    () =>
      channels.some(({ idHex }) => {
        const { status } = getSyncTopicState(channelSyncTopic(idHex));
        return status === 'idle' || status === 'pending';
      }),
  );
}
