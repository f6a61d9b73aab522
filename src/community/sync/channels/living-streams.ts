import { nowSeconds } from '#src/core/clock.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { awaitSignatureEngine } from '#src/core/relay/signature-engine.ts';
import type { ChannelStream, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';

/**
 * How long messages may still arrive under a replaced key, from members who were offline or whose messages were sent
 * late.
 */
const LATE_SECS = 172_800;
const MANY_STREAMS = 100;

/** The streams that may still receive messages. The others are history and only needed to read that. */
export function livingStreams({ streams }: Pick<CommunityChannel, 'streams'>): readonly ChannelStream[] {
  const endedSecs = nowSeconds() - LATE_SECS;
  return streams.filter(({ retiredAt = Infinity }) => retiredAt > endedSecs);
}

/**
 * Derives the channels' current stream keys in slices, so that the page stays responsive. On a new device, each takes a
 * moment.
 */
export async function prepareStreamKeys(channels: readonly Pick<CommunityChannel, 'streams'>[]): Promise<void> {
  const streams = channels.flatMap(livingStreams);
  // For many keys, it's worth waiting for the compiled engine.
  if (streams.length > MANY_STREAMS) await awaitSignatureEngine();
  await mapInSlices(streams, ({ group }) => group);
}

/** The keys with which a relay may require a login before it sends new messages. */
export const secretStreamKeys = (channel: Pick<CommunityChannel, 'streams'>): StreamKey[] =>
  livingStreams(channel)
    .map(({ group }) => group)
    .filter(({ sk }) => sk !== undefined);
