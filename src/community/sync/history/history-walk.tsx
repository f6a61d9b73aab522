import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { FOLD_STATE_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { AWAITED_HISTORY_TOPIC, channelHistoryTopic, OLDER_HISTORY_TOPIC } from '#src/core/names/wire-scopes.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { subscribeFolded } from '#src/core/store/fold-cache.ts';
import { useRested } from '#src/core/sync/return-visit.ts';
import { wantSyncTopic } from '#src/core/sync/sync-scheduler.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { placesSignature } from '../channels/places-signature.ts';
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { loadFoldedControlState } from '../control/fold-control.ts';
import { communityFromEntry } from '../list/join-material.ts';
import { useCommunityEntries } from '../list/use-community-entries.ts';
import { setChannelHistoryContext } from './channel-contexts.ts';
import { resumeHistories } from './resume-histories.ts';
import { noteHistory } from './unfinished-histories.ts';

/** The channels whose history is fetched in the background. */
const HISTORY_WALK_KEY = ['tavrine', 'history-walk'] as const;

interface WalkedChannel {
  readonly community: Community;
  readonly channel: CommunityChannel;
}

const STALE_MS = 60_000;
const NONE: readonly WalkedChannel[] = [];

/** Fetches the older history of all channels in the background, so that it is available when the user scrolls back. */
export function HistoryWalk(): null {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const communities = useCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const isRested = useRested();
  const { data: channels = NONE } = useQuery({
    ...NO_RETRY_QUERY_OPTIONS,
    queryKey: [...HISTORY_WALK_KEY, communities.map(placesSignature).toSorted().join()],
    queryFn: () => listWalkedChannels(communities),
    enabled: communities.length > 0,
    staleTime: STALE_MS,
    structuralSharing: false,
  });
  useEffect(
    () =>
      subscribeFolded((name) => {
        if (name.startsWith(FOLD_STATE_PREFIX)) void queryClient.invalidateQueries({ queryKey: HISTORY_WALK_KEY });
      }),
    [queryClient],
  );
  const [walk] = useState(() => new ChannelWalk());
  useEffect(() => wantSyncTopic(AWAITED_HISTORY_TOPIC), []);
  useEffect(() => (isRested ? wantSyncTopic(OLDER_HISTORY_TOPIC, 'prefetch') : undefined), [isRested]);
  useEffect(() => walk.follow(nostr, channels, isRested), [walk, nostr, channels, isRested]);
  useEffect(() => () => walk.end(), [walk]);
  return null;
}

async function listWalkedChannels(communities: readonly Community[]): Promise<WalkedChannel[]> {
  const channels: WalkedChannel[] = [];
  for (const community of communities) {
    if (community.relays.length === 0) continue;
    if ((await readDissolvedAt(community.idHex)) !== undefined) continue;
    const state = await loadFoldedControlState(community.idHex);
    for (const channel of buildCommunityChannelList(community, state)) {
      if (channel.streams.length > 0) channels.push({ community, channel });
    }
  }
  return channels;
}

/** Identifies the keys without deriving those that are no longer used for writing. */
const keysSignature = ({ current, streams }: CommunityChannel): string =>
  `${current.group.pk}|${streams.map(({ epoch, retiredAt = '', writer }) => `${epoch}:${retiredAt}:${writer?.epoch ?? ''}`).join()}`;

interface Walked {
  readonly signature: string;
  readonly releaseContext: Release;
  /** `undefined` while only histories that a screen needs are read. */
  readonly releaseTopic: Release | undefined;
}

/** Registers the history of each channel once, and updates only the context with which it is fetched. */
class ChannelWalk {
  readonly #walked = new Map<ChannelId, Walked>();

  follow(nostr: RelayPool, channels: readonly WalkedChannel[], isRested: boolean): void {
    const gone = new Set(this.#walked.keys());
    const added: ChannelId[] = [];
    for (const { channel, community } of channels) {
      const { idHex } = channel;
      gone.delete(idHex);
      const signature = `${community.relays.join()}|${keysSignature(channel)}`;
      const known = this.#walked.get(idHex);
      const isSame = known?.signature === signature;
      const releaseContext = isSame
        ? known.releaseContext
        : setChannelHistoryContext(idHex, { nostr, community, channel });
      if (!isSame) known?.releaseContext();
      const releaseTopic =
        known?.releaseTopic ?? (isRested ? wantSyncTopic(channelHistoryTopic(idHex), 'prefetch') : undefined);
      this.#walked.set(idHex, { signature, releaseContext, releaseTopic });
      if (!known) added.push(idHex);
    }
    if (added.length > 0) void resumeHistories(added);
    for (const id of gone) this.#release(id);
  }

  end(): void {
    for (const id of this.#walked.keys()) this.#release(id);
  }

  #release(id: ChannelId): void {
    const walked = this.#walked.get(id);
    walked?.releaseTopic?.();
    walked?.releaseContext();
    noteHistory(id, { goesOn: false });
    this.#walked.delete(id);
  }
}
