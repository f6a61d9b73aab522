// Attachments of encrypted messages: AES-GCM with a key for each file, which travels in the message.
import { bytesToHex, hexToBytes, randomBytes } from '@noble/hashes/utils.js';
import type { AttachmentEncryption } from '../contracts/media.ts';
import { sha256Hex } from './media-hash.ts';

const KEY_BYTES = 32;
const NONCE_BYTES = 16;

export interface EncryptedAttachment {
  readonly file: File;
  readonly key: string;
  readonly nonce: string;
  /** SHA-256 of the plain file: the `ox` of the message. */
  readonly originalHash: string;
}

export async function decryptAttachment(
  bytes: BufferSource,
  keyHex: string,
  nonceHex: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const key = await importKey(keyHex, 'decrypt');
  return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv: fromHex(nonceHex) }, key, bytes));
}

/** Throws when the decrypted file doesn't match the hash given by the sender. */
async function verifyOxHash(bytes: BufferSource, ox: string | undefined): Promise<void> {
  if (ox && (await sha256Hex(bytes)) !== ox.toLowerCase()) {
    throw new Error('decrypted attachment does not match its `ox` hash');
  }
}

/** Decrypts a file and verifies its hash. */
export async function openAttachment(
  bytes: BufferSource,
  { key, nonce, ox }: Pick<AttachmentEncryption, 'key' | 'nonce' | 'ox'>,
): Promise<Uint8Array<ArrayBuffer>> {
  const plain = await decryptAttachment(bytes, key, nonce);
  await verifyOxHash(plain, ox);
  return plain;
}

export const encryptAttachmentFile = (file: File): Promise<EncryptedAttachment> =>
  encryptAttachmentWith(file, bytesToHex(randomBytes(KEY_BYTES)), bytesToHex(randomBytes(NONCE_BYTES)));

/** One key and nonce must never encrypt two different files. */
export async function encryptAttachmentWith(file: File, key: string, nonce: string): Promise<EncryptedAttachment> {
  const plain = await file.arrayBuffer();
  const algorithm = { name: 'AES-GCM', iv: fromHex(nonce) };
  const ciphertext = await crypto.subtle.encrypt(algorithm, await importKey(key, 'encrypt'), plain);
  const type = file.type || 'application/octet-stream';
  return { file: new File([ciphertext], file.name, { type }), key, nonce, originalHash: await sha256Hex(plain) };
}

const importKey = (hex: string, usage: KeyUsage): Promise<CryptoKey> =>
  crypto.subtle.importKey('raw', fromHex(hex), 'AES-GCM', false, [usage]);

const fromHex = (hex: string): Uint8Array<ArrayBuffer> => new Uint8Array(hexToBytes(hex));
