import type { IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { MediaView } from './token-view.ts';

/** Relays that only the message names are held back like images from unknown hosts. */
export const relayHoldOf =
  ({ holdReason }: Pick<MediaView, 'holdReason'>): IsRelayHeld =>
  (url) =>
    holdReason(url.replace(/^ws/i, 'http'), true) !== undefined;
