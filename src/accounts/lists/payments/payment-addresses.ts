import { isBitcoinAddress } from './bitcoin-address.ts';
import { isSilentPaymentAddressLike, isValidSilentPaymentAddress } from './silent-payment-address.ts';

const LNURL = /^lnurl1[qpzry9x8gf2tvdw0s3jn54khce6mua7l]+$/i;

/** Whether the text is a Bitcoin or silent payment address. Surrounding spaces are ignored. */
export function isBitcoinAuthority(text: string): boolean {
  const address = text.trim();
  return isSilentPaymentAddressLike(address) ? isValidSilentPaymentAddress(address) : isBitcoinAddress(address);
}

export function isLightningAuthority(text: string): boolean {
  const address = text.trim();
  return isLightningAddress(address) || LNURL.test(address);
}

/** Looks like an e-mail address. */
function isLightningAddress(text: string): boolean {
  const [name, host, ...more] = text.split('@');
  return Boolean(name) && host?.includes('.') === true && more.length === 0 && !/\s/.test(text);
}
