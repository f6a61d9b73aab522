// Encodes 32 bytes in 43 characters instead of 64.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '#src/core/base64.ts';

const HEX_KEY = /^[0-9a-f]{64}$/i;
const BASE64URL_KEY = /^[\w-]{43}$/;

/** Returns any other text unchanged. */
export const compactHex32 = (text: string): string =>
  HEX_KEY.test(text)
    ? bytesToBase64(hexToBytes(text)).replace('=', '').replaceAll('+', '-').replaceAll('/', '_')
    : text;

/** Returns any other text unchanged. */
export const expandHex32 = (text: string): string =>
  BASE64URL_KEY.test(text) ? bytesToHex(base64ToBytes(`${text.replaceAll('-', '+').replaceAll('_', '/')}=`)) : text;
