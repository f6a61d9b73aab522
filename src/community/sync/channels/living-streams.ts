import { nowSeconds } from '#src/core/clock.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { awaitSignatureEngine } from '#src/core/relay/signature-engine.ts';
import type { ChannelStream, CommunityChannel, StreamKey } from '#src/community/protocol/types.ts';

/** Who was away when a key was replaced writes under the old one for a while, and some messages leave late. */
const LATE_SECS = 172_800;
const MANY_STREAMS = 100;

/** Those on which something may still come. The others are part of the history, and only who reads that needs them. */
export function livingStreams({ streams }: Pick<CommunityChannel, 'streams'>): readonly ChannelStream[] {
  const endedSecs = nowSeconds() - LATE_SECS;
  return streams.filter(({ retiredAt = Infinity }) => retiredAt > endedSecs);
}

/** Computes their keys, which takes a moment for each on a new device, and lets the page draw. */
export async function prepareStreamKeys(channels: readonly Pick<CommunityChannel, 'streams'>[]): Promise<void> {
  const streams = channels.flatMap(livingStreams);
  // For many keys the compiled engine is worth the wait.
  if (streams.length > MANY_STREAMS) await awaitSignatureEngine();
  await mapInSlices(streams, ({ group }) => group);
}

/** With these a relay lets a socket read what comes. */
export const secretStreamKeys = (channel: Pick<CommunityChannel, 'streams'>): StreamKey[] =>
  livingStreams(channel)
    .map(({ group }) => group)
    .filter(({ sk }) => sk !== undefined);
