// An on-chain zap is only its sender's claim until somebody has checked the transaction (`watch-claims.ts`).
import { useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';
import type { Sats } from '../amounts.ts';
import type { Zap } from './types.ts';

/** The claim that `payer` has paid the author of a message with this transaction. */
export interface OnchainClaim {
  readonly txid: string;
  readonly payer: string;
  readonly recipient: string;
}

export const claimName = ({ payer, recipient, txid }: OnchainClaim): string => `${txid}:${payer}:${recipient}`;

/** By claim: the sats that the transaction has really paid; 0 if the claim is wrong. */
type OnchainProofs = ReadonlyMap<string, Sats>;

let proofs: OnchainProofs = new Map();
const listeners = new Listeners();

export const onchainProofs = (): OnchainProofs => proofs;

export function setOnchainProofs(next: OnchainProofs): void {
  proofs = next;
  listeners.notify();
}

export const useOnchainProofs = (): OnchainProofs =>
  useSyncExternalStore((listener) => listeners.subscribe(listener), onchainProofs);

export const claimOf = ({ pubkey, txid }: Zap, recipient: string | undefined): OnchainClaim | undefined =>
  txid && recipient && recipient !== pubkey ? { txid, payer: pubkey, recipient } : undefined;

/** Returns the zap with the amount that was really paid. Empty while that is unknown, or if nothing was paid. */
export function provenZap(zap: Zap, recipient: string | undefined, known: OnchainProofs): readonly Zap[] {
  if (zap.rail === 'lightning') return [zap];
  const claim = claimOf(zap, recipient);
  const sats = claim && known.get(claimName(claim));
  return sats ? [{ ...zap, sats }] : [];
}
