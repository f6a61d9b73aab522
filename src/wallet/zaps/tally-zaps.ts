import type { Zap, ZapTally } from './types.ts';

/** On chain a zap is nothing but its writer's word, until somebody has looked at the transaction. */
export const isProven = ({ rail }: Zap): boolean => rail === 'lightning';

/** What is counted at a message. */
export const tallyZaps = (zaps: readonly Zap[], viewer: string | undefined): ZapTally => ({
  totalSats: zaps.reduce((total, { sats }) => total + sats, 0),
  count: zaps.length,
  mine: zaps.some(({ pubkey }) => pubkey === viewer),
  zaps: zaps.toSorted((a, b) => b.sats - a.sats),
});
