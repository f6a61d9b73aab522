import type { Sats } from '../amounts.ts';

/** A payment that thanks for a message. */
export interface Zap {
  readonly id: string;
  /** The payer. */
  readonly pubkey: string;
  readonly sats: Sats;
  readonly comment: string;
  readonly rail: 'lightning' | 'onchain';
  /** The transaction of an on-chain zap. Until it has been checked, `sats` is the payer's word. */
  readonly txid?: string;
}

export interface ZapTally {
  readonly totalSats: Sats;
  readonly count: number;
  /** Whether the viewer has paid too. */
  readonly mine: boolean;
  /** Largest first. */
  readonly zaps: readonly Zap[];
}
