// Maps stream addresses to the channels and other streams in the live subscription.
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { WireInput } from '#src/core/wire/types.ts';
import { collectByRelay } from '#src/core/wire/wire-spec.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { currentWriterStreams } from '../channels/build-channel-list.ts';
import { livingStreams } from '../channels/living-streams.ts';
import type { FollowedStreams, WireChannelInput, WirePlaneInput } from './types.ts';

export interface StreamIndex {
  /** By public key of each stream that may still receive events. */
  readonly channelByPk: ReadonlyMap<string, WireChannelInput>;
  readonly planeByPk: ReadonlyMap<string, WirePlaneInput>;
  readonly channelById: ReadonlyMap<ChannelId, WireChannelInput>;
}

export const indexStreams = ({ channels, planes }: FollowedStreams): StreamIndex => ({
  channelByPk: new Map(channels.flatMap((input) => livingStreams(input.channel).map(({ group }) => [group.pk, input]))),
  planeByPk: new Map(planes.flatMap((input) => input.groups.map(({ pk }) => [pk, input]))),
  channelById: new Map(channels.map((input) => [input.channel.idHex, input])),
});

/** One filter per relay for all channels, and one for each other type of stream. */
export function streamWireInputs({ channels, planes }: FollowedStreams): WireInput[] {
  const planesOf = (plane: WirePlaneInput['plane']) =>
    planes
      .filter((input) => input.plane === plane)
      .map(({ groups, relays }) => ({ relays, values: groups.map(({ pk }) => pk) }));
  const written = channels.map(({ channel, relays }) => ({
    relays,
    values: [channel.current, ...currentWriterStreams(channel)].map(({ group }) => group.pk),
  }));
  const planeRooms = (['control', 'guestbook', 'rekey', 'appData'] as const).map(planesOf);
  return [written, ...planeRooms].flatMap((rooms) =>
    [...collectByRelay(rooms)].map(([relay, authors]) => ({
      relay,
      filters: [{ kinds: [STREAM_WRAP_KIND], authors }],
    })),
  );
}
