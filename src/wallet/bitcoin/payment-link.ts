import { type Sats, satsToBtcText } from '../amounts.ts';
import type { BitcoinRecipient } from './recipient.ts';

/** A link that every wallet reads (BIP-21, BIP-352); empty without an address. */
export function paymentLink({ address, isSilent }: BitcoinRecipient, sats: Sats): string {
  if (!address) return '';
  const query = [...(sats > 0 ? [`amount=${satsToBtcText(sats)}`] : []), ...(isSilent ? [`sp=${address}`] : [])];
  return `bitcoin:${isSilent ? '' : address}${query.length > 0 ? `?${query.join('&')}` : ''}`;
}
