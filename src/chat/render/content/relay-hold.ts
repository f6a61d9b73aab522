import type { IsRelayHeld } from '#src/core/relay/waiting-guest.ts';
import type { MediaView } from './token-view.ts';

/** Relays that only a message names wait as pictures from unknown hosts do. */
export const relayHoldOf =
  ({ holdReason }: Pick<MediaView, 'holdReason'>): IsRelayHeld =>
  (url) =>
    holdReason(url.replace(/^ws/i, 'http'), true) !== undefined;
