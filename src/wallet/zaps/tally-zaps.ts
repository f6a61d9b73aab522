import { satsOf } from '../amounts.ts';
import type { Zap, ZapTally } from './types.ts';

/** Sums up the zaps of a message. */
export const tallyZaps = (zaps: readonly Zap[], viewer: string | undefined): ZapTally => ({
  totalSats: satsOf(zaps.reduce((total, { sats }) => total + sats, 0)),
  count: zaps.length,
  mine: zaps.some(({ pubkey }) => pubkey === viewer),
  zaps: zaps.toSorted((a, b) => b.sats - a.sats),
});
