import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { heldControlStreamKeys } from '#src/community/protocol/editions/control-stream-keys.ts';
import { currentAppDataStreamKeys } from '#src/community/protocol/app-data/app-data-streams.ts';
import { recentGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { deriveBaseRekeyPseudonymKey, deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, StreamKey } from '#src/community/protocol/types.ts';
import type { WirePlaneInput } from './types.ts';

/** Control entries, guestbooks and new keys of all communities: they are followed however quiet a community is. */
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
    return planes.map((own) => ({ ...own, relays, communityIdHex: idHex, refounded: rootEpoch > 0n }));
  });
}

/** Where the next root is announced, and the next key of each private channel: who founds a root does that under the old one. */
export const nextKeyStreams = ({ heldRoots, id, privateChannels, root, rootEpoch }: Community): StreamKey[] => [
  deriveBaseRekeyPseudonymKey(root, id, rootEpoch + 1n),
  ...privateChannels.flatMap((channel) =>
    heldRoots
      .filter(({ epoch }) => epoch >= rootEpoch - 1n)
      .map(({ key }) => deriveRekeyPseudonymKey(key, channel.id, channel.epoch + 1n)),
  ),
];

/** The owner may lead out of a root that others have founded. They can have that announcement deleted within seconds. */
const leadingStreams = ({ heldRoots, id, owner, refounder = owner, rootEpoch }: Community): StreamKey[] =>
  heldRoots
    .filter(({ epoch }) => epoch === rootEpoch - 1n && refounder !== owner)
    .map(({ key }) => deriveBaseRekeyPseudonymKey(key, id, rootEpoch));
