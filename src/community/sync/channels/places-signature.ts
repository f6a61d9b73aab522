import type { Community } from '#src/community/protocol/types.ts';

/**
 * Changes whenever the community gets a new key or relay, because its channels can then be found at additional places.
 */
export const placesSignature = ({ idHex, privateChannels, relays, rootEpoch }: Community): string =>
  [idHex, rootEpoch, ...privateChannels.map(({ epoch }) => epoch), ...relays].join(':');
