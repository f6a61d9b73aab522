import { isBitcoinAuthority, isLightningAuthority } from './payment-addresses.ts';

/** Whether the text is a payment link: for a Bitcoin address (BIP-21), a silent payment address or Lightning. */
export function isPayableUri(text: string): boolean {
  const [, scheme = '', rest = ''] = /^(bitcoin|lightning):(.*)$/is.exec(text.trim()) ?? [];
  if (scheme.toLowerCase() === 'lightning') return isLightningAuthority(rest);
  const [address = '', query = ''] = rest.split('?', 2);
  return isBitcoinAuthority(address.trim() || silentPaymentOf(query));
}

/** QR codes may contain the whole link in capitals. */
function silentPaymentOf(query: string): string {
  for (const [name, value] of new URLSearchParams(query)) if (name.toLowerCase() === 'sp') return value;
  return '';
}
