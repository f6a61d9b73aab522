/** Somebody's thanks for a message, in money. */
export interface Zap {
  readonly id: string;
  /** Who has paid. */
  readonly pubkey: string;
  readonly sats: number;
  readonly comment: string;
  readonly rail: 'lightning' | 'onchain';
}

export interface ZapTally {
  readonly totalSats: number;
  readonly count: number;
  /** The viewer has paid too. */
  readonly mine: boolean;
  /** The largest first. */
  readonly zaps: readonly Zap[];
}
