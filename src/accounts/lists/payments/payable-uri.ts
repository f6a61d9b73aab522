import { isBitcoinAuthority, isLightningAuthority } from './payment-addresses.ts';

/** A link that a wallet can pay: to a bitcoin address (BIP-21), a silent payment address or over Lightning. */
export function isPayableUri(text: string): boolean {
  const [, scheme = '', rest = ''] = /^(bitcoin|lightning):(.*)$/is.exec(text.trim()) ?? [];
  if (scheme.toLowerCase() === 'lightning') return isLightningAuthority(rest);
  const [address = '', query = ''] = rest.split('?', 2);
  return isBitcoinAuthority(address.trim() || silentPaymentOf(query));
}

/** Codes to scan may be written in capitals throughout. */
function silentPaymentOf(query: string): string {
  for (const [name, value] of new URLSearchParams(query)) if (name.toLowerCase() === 'sp') return value;
  return '';
}
