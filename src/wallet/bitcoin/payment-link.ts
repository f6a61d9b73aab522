import { type Sats, satsToBtcText } from '../amounts.ts';
import type { BitcoinRecipient } from './recipient.ts';

/** A payment URI for all wallets (BIP-21, BIP-352). Empty without an address. */
export function paymentLink({ address, isSilent }: BitcoinRecipient, sats: Sats): string {
  if (!address) return '';
  const query = [...(sats > 0 ? [`amount=${satsToBtcText(sats)}`] : []), ...(isSilent ? [`sp=${address}`] : [])];
  return `bitcoin:${isSilent ? '' : address}${query.length > 0 ? `?${query.join('&')}` : ''}`;
}
