import {
  bitcoinTarget,
  isSilentPaymentTarget,
  type PaymentTarget,
} from '#src/accounts/lists/payments/payment-targets.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

export interface BitcoinRecipient {
  readonly address: string;
  /** Whether nobody else can see that it was paid. */
  readonly isSilent: boolean;
}

/** The address that the person has published, or else the one of their key. */
export function bitcoinRecipient(pubkey: string, targets: readonly PaymentTarget[]): BitcoinRecipient {
  const chosen = bitcoinTarget(targets)?.authority ?? bitcoinAddressForPubkey(pubkey);
  // Explorers write these addresses in lower case, though upper case is valid too.
  const address = /^(bc|sp)1/i.test(chosen) ? chosen.toLowerCase() : chosen;
  return { address, isSilent: isSilentPaymentTarget(address) };
}
