import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelStream, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';

/**
 * How long messages may still arrive under a replaced key, from members who were offline or whose messages were sent
 * late.
 */
const LATE_SECS = 172_800;

/** The streams that may still receive messages. The others are history and only needed to read that. */
export function livingStreams({ streams }: Pick<CommunityChannel, 'streams'>): readonly ChannelStream[] {
  const endedSecs = nowSeconds() - LATE_SECS;
  return streams.filter(({ retiredAt = Infinity }) => retiredAt > endedSecs);
}

/** The keys with which a relay may require a login before it sends new messages. */
export const secretStreamKeys = (channel: Pick<CommunityChannel, 'streams'>): StreamKey[] =>
  livingStreams(channel)
    .map(({ group }) => group)
    .filter(({ sk }) => sk !== undefined);
