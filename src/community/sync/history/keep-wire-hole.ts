import type { WireHole } from '#src/core/wire/wire-holes.ts';
import { livingStreams } from '../channels/living-streams.ts';
import { followedChannels } from '../wire/start-community-wire.ts';
import { noteGap } from './note-gap.ts';
import { noteScopeHole } from './update-scope-cursor.ts';

/** Messages that the live subscription left out are read channel by channel. */
export async function keepWireHole({ filter, relay, untilSecs }: WireHole): Promise<void> {
  const authors = new Set(filter.authors);
  const channelIds = followedChannels().flatMap(({ channel }) =>
    livingStreams(channel).some(({ group }) => authors.has(group.pk)) ? channel.idHex : [],
  );
  await Promise.all(channelIds.map((channelId) => noteScopeHole(`${channelId}|${relay}`, untilSecs)));
  await noteGap(channelIds, untilSecs);
}
