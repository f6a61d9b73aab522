// The keys for media frames. Only members have them, so the media server can't decrypt what it forwards.
import { BaseKeyProvider } from 'livekit-client';

/**
 * Other members' apps use the same options. With this tolerance, frames that can't be decrypted never invalidate a key,
 * because the key may still arrive.
 */
const OPTIONS = { ratchetWindowSize: 0, failureTolerance: -1, keySize: 256 } as const;

/** One key per sender, identified by the media identity. */
export class PerSenderKeyProvider extends BaseKeyProvider {
  constructor() {
    super({ ...OPTIONS, sharedKey: false });
  }

  async setSenderMaterial(key: Uint8Array, identity: string): Promise<void> {
    this.onSetEncryptionKey(await importMaterial(key), identity);
  }
}

/** One key for both sides of a direct call. */
export class SharedKeyProvider extends BaseKeyProvider {
  constructor() {
    super({ ...OPTIONS, sharedKey: true });
  }

  async setSharedMaterial(key: Uint8Array): Promise<void> {
    this.onSetEncryptionKey(await importMaterial(key));
  }
}

const importMaterial = (key: Uint8Array): Promise<CryptoKey> =>
  crypto.subtle.importKey('raw', new Uint8Array(key), 'HKDF', false, ['deriveBits', 'deriveKey']);
