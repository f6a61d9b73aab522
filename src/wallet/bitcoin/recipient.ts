import {
  bitcoinTarget,
  isSilentPaymentTarget,
  type PaymentTarget,
} from '#src/accounts/lists/payments/payment-targets.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

export interface BitcoinRecipient {
  readonly address: string;
  /** Nobody else can see that it was paid. */
  readonly isSilent: boolean;
}

/** Where somebody wants to be paid, else the address of their key. */
export function bitcoinRecipient(pubkey: string, targets: readonly PaymentTarget[]): BitcoinRecipient {
  const chosen = bitcoinTarget(targets)?.authority ?? bitcoinAddressForPubkey(pubkey);
  // Explorers write addresses in small letters where capitals would mean the same.
  const address = /^(bc|sp)1/i.test(chosen) ? chosen.toLowerCase() : chosen;
  return { address, isSilent: isSilentPaymentTarget(address) };
}
