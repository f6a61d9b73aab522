import { encryptNip44, MAX_TEXT_BYTES } from '#src/core/nostr/nip44.ts';
import { StreamError } from './stream-error.ts';

export function requireEncryptable(text: string): void {
  if (new TextEncoder().encode(text).length > MAX_TEXT_BYTES) {
    throw new StreamError('oversize', 'plaintext exceeds the NIP-44 65,535-byte cap');
  }
}

export function encryptForStream(convKey: Uint8Array, text: string): string {
  requireEncryptable(text);
  return encryptNip44(convKey, text);
}
