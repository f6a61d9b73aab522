import type { Community } from '#src/community/protocol/types.ts';

/** Changes with every key and relay of a community, since each is a new place to find its channels at. */
export const placesSignature = ({ idHex, privateChannels, relays, rootEpoch }: Community): string =>
  [idHex, rootEpoch, ...privateChannels.map(({ epoch }) => epoch), ...relays].join(':');
