import { useMemo } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { type OldKeyRules, useOldKeyRules } from '../use-channel-rules.ts';
import { PER_CHANNEL, useCommunityRecentRumors } from './use-community-recent-rumors.ts';

type RumorsByChannel = ReadonlyMap<ChannelId, readonly ChannelRumor[]>;

/**
 * The newest of every channel for unread marks and the list of members. Whoever was locked out can go on writing under old
 * keys, as of today and under new names, so that counts for neither.
 */
export function useCountedRumors(
  community: Community | undefined,
  channels: readonly Pick<CommunityChannel, 'idHex'>[],
): RumorsByChannel {
  const { byChannel } = useCommunityRecentRumors(
    community?.idHex,
    channels.map(({ idHex }) => idHex),
  );
  const lists = useMemo(() => [...byChannel.values()], [byChannel]);
  const { counts } = useOldKeyRules(community, lists);
  const counted = useMemo(() => withCounted(byChannel, counts), [byChannel, counts]);
  // Where much doesn't count, what does can lie below it.
  const crowded = useMemo(
    () => [...counted].flatMap(([id, { length }]) => ((byChannel.get(id)?.length ?? 0) - length >= MANY ? [id] : [])),
    [byChannel, counted],
  );
  const { byChannel: below } = useCommunityRecentRumors(community?.idHex, crowded, counts);
  return useMemo(() => (crowded.length > 0 ? new Map([...counted, ...below]) : counted), [crowded, counted, below]);
}

const MANY = PER_CHANNEL / 2;

/** A channel in which all counts keeps its list. */
function withCounted(byChannel: RumorsByChannel, counts: OldKeyRules['counts']): RumorsByChannel {
  const left = Array.from(
    byChannel,
    ([id, rumors]) => [id, rumors.every(counts) ? rumors : rumors.filter(counts)] as const,
  );
  return left.every(([id, rumors]) => rumors === byChannel.get(id)) ? byChannel : new Map(left);
}
