import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { currentAppDataStreamKeys } from '#src/community/protocol/app-data/app-data-streams.ts';
import { recentGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { deriveBaseRekeyPseudonymKey, deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import type { WirePlaneInput } from './types.ts';

/**
 * The streams for control entries, guestbooks and new keys of all communities. They are followed however quiet a
 * community is.
 */
export function gatherWirePlanes(communities: readonly Community[]): WirePlaneInput[] {
  return communities.flatMap((community) => {
    const { idHex, relays, rootEpoch } = community;
    if (relays.length === 0) return [];
    const planes = [
      { plane: 'control', groups: heldControlStreamKeys(community) },
      { plane: 'guestbook', groups: recentGuestbookStreamKeys(community) },
      { plane: 'rekey', groups: [...nextKeyStreams(community), ...leadingStreams(community)] },
      { plane: 'appData', groups: currentAppDataStreamKeys(community) },
    ] as const;
    registerStreamAuthKeys(
      planes.flatMap(({ groups }) => groups),
      relays,
    );
    return planes.map((plane) => ({ ...plane, relays, communityIdHex: idHex, refounded: rootEpoch > 0n }));
  });
}

/**
 * The streams in which the next root and the next key of each private channel are announced. The founder of a root
 * announces the channels' keys under the previous one.
 */
export const nextKeyStreams = ({ heldRoots, id, privateChannels, root, rootEpoch }: Community): StreamKey[] => [
  deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n),
  ...privateChannels.flatMap((channel) =>
    heldRoots
      .filter(({ epoch }) => epoch >= rootEpoch - 1n)
      .map(({ key }) => deriveRekeyPseudonymKey(key, channel.id, channel.epoch + 1n)),
  ),
];

/**
 * The owner can replace a root that others have founded, by an announcement under the previous root. It has to be
 * followed live, because those others can have it deleted within seconds.
 */
const leadingStreams = ({ heldRoots, id, owner, refounder = owner, rootEpoch }: Community): StreamKey[] =>
  heldRoots
    .filter(({ epoch }) => epoch === rootEpoch - 1n && refounder !== owner)
    .map(({ key }) => deriveBaseRekeyPseudonymKey(key, id, rootEpoch));
