import { chunksOf } from '#src/core/chunks-of.ts';
import type { ChannelKey, Community, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { epochsFrom } from './adopt-channel-keys.ts';

/** Many relays reject messages larger than 64 KiB, and each address takes 67 bytes. */
const PLACES_A_REQUEST = 800;
const DAY_SECS = 86_400;

/** Identifies the address at which the key of this epoch is announced. */
export interface KeyPlace {
  readonly root: Uint8Array;
  readonly channelId: Uint8Array;
  readonly epoch: Epoch;
}

/**
 * The addresses at which new keys of private channels may have been announced, in parts that fit into one request each.
 */
interface ChannelKeyPlaces {
  /** Under the last two roots, because the founder of a root replaces channel keys under the previous one. */
  readonly recent: readonly (readonly KeyPlace[])[];
  /** Under earlier roots. Rarely contains anything new, but is needed by members who were away. */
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

/** A key can't have been replaced under a root that was retired before the key existed. */
const isSince = ({ retiredAt = Infinity }: HeldRoot, { priors }: ChannelKey): boolean =>
  retiredAt >= (priors[0]?.retiredAt ?? 0) - DAY_SECS;
