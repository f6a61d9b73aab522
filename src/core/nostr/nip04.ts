// The encryption between two keys used by older apps (NIP-04).
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { base64ToBytes, bytesToBase64 } from '../base64.ts';
import { sharedSecret } from './curve.ts';

const CIPHER = 'AES-CBC';
const SEPARATOR = '?iv=';

export async function encrypt(secretKey: Uint8Array, pubkey: string, text: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(16));
  const key = await sharedKey(secretKey, pubkey);
  const sealed = await crypto.subtle.encrypt({ name: CIPHER, iv }, key, new Uint8Array(utf8ToBytes(text)));
  return bytesToBase64(new Uint8Array(sealed)) + SEPARATOR + bytesToBase64(iv);
}

export async function decrypt(secretKey: Uint8Array, pubkey: string, payload: string): Promise<string> {
  const [sealed = '', iv = ''] = payload.split(SEPARATOR);
  const key = await sharedKey(secretKey, pubkey);
  const text = await crypto.subtle.decrypt({ name: CIPHER, iv: base64ToBytes(iv) }, key, base64ToBytes(sealed));
  return new TextDecoder().decode(text);
}

const sharedKey = (secretKey: Uint8Array, pubkey: string): Promise<CryptoKey> =>
  crypto.subtle.importKey('raw', new Uint8Array(sharedSecret(secretKey, pubkey)), CIPHER, false, [
    'encrypt',
    'decrypt',
  ]);
