import { useMemo } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import type { OldKeyRules } from '../rules-of-channel.ts';
import { useOldKeyRules } from '../use-channel-rules.ts';
import { PER_CHANNEL, useCommunityRecentRumors } from './use-community-recent-rumors.ts';

type RumorsByChannel = ReadonlyMap<ChannelId, readonly ChannelRumor[]>;

/**
 * The latest messages of every channel, for unread marks and the member list. Leaves out messages by people who were
 * locked out, who can go on writing under old keys with current dates and new names.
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
  // If many messages don't count, older ones may.
  const crowded = useMemo(
    () => [...counted].flatMap(([id, { length }]) => ((byChannel.get(id)?.length ?? 0) - length >= MANY ? [id] : [])),
    [byChannel, counted],
  );
  const { byChannel: below } = useCommunityRecentRumors(community?.idHex, crowded, counts);
  return useMemo(() => (crowded.length > 0 ? new Map([...counted, ...below]) : counted), [crowded, counted, below]);
}

const MANY = PER_CHANNEL / 2;

/** Returns the original array for channels in which all messages count. */
function withCounted(byChannel: RumorsByChannel, counts: OldKeyRules['counts']): RumorsByChannel {
  const left = Array.from(
    byChannel,
    ([id, rumors]) => [id, rumors.every(counts) ? rumors : rumors.filter(counts)] as const,
  );
  return left.every(([id, rumors]) => rumors === byChannel.get(id)) ? byChannel : new Map(left);
}
