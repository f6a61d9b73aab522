import type { Sats } from '../amounts.ts';

/** Somebody's thanks for a message, in money. */
export interface Zap {
  readonly id: string;
  /** Who has paid. */
  readonly pubkey: string;
  readonly sats: Sats;
  readonly comment: string;
  readonly rail: 'lightning' | 'onchain';
  /** The transaction that a zap on chain names. Until somebody has looked at it, `sats` is the payer's word. */
  readonly txid?: string;
}

export interface ZapTally {
  readonly totalSats: Sats;
  readonly count: number;
  /** The viewer has paid too. */
  readonly mine: boolean;
  /** The largest first. */
  readonly zaps: readonly Zap[];
}
