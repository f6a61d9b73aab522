import { chunksOf } from '#src/core/chunks-of.ts';
import type { ChannelKey, Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { epochsFrom } from './adopt-channel-keys.ts';

/** Many relays take no message of more than 64 KiB, and an address takes 67 bytes of it. */
const PLACES_A_REQUEST = 800;
const DAY_SECS = 86_400;

/** Where the key of this epoch is announced. */
export interface KeyPlace {
  readonly root: Uint8Array;
  readonly channelId: Uint8Array;
  readonly epoch: Epoch;
}

/** Where new keys of private channels may have been announced, in parts that fit into a request each. */
interface ChannelKeyPlaces {
  /** Under the last two roots: who founds one replaces keys under the one before. */
  readonly recent: readonly (readonly KeyPlace[])[];
  /** Under those before them. Little comes there any more, for members who were away. */
  readonly older: readonly (readonly KeyPlace[])[];
}

export function channelKeyPlaces({ heldRoots, privateChannels, rootEpoch }: Community): ChannelKeyPlaces {
  const placesUnder = (roots: readonly HeldRoot[]) =>
    chunksOf(
      roots.flatMap((root) =>
        privateChannels
          .filter((channel) => isSince(root, channel))
          .flatMap((channel) => epochsFrom(channel).map((epoch) => ({ root: root.key, channelId: channel.id, epoch }))),
      ),
      PLACES_A_REQUEST,
    );
  const isRecent = ({ epoch }: HeldRoot) => epoch >= rootEpoch - 1n;
  return {
    recent: placesUnder(heldRoots.filter(isRecent)),
    older: placesUnder(heldRoots.filter((root) => !isRecent(root))),
  };
}

/** Under a root that had been replaced before the key came, nobody can have replaced the key. */
const isSince = ({ retiredAt = Infinity }: HeldRoot, { priors }: ChannelKey): boolean =>
  retiredAt >= (priors[0]?.retiredAt ?? 0) - DAY_SECS;
