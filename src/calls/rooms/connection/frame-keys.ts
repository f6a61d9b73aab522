// Keys of the frames, which only members have: the media server carries what it can't read.
import { BaseKeyProvider } from 'livekit-client';

/** Other members' programs use the same. A frame that can't be read never makes a key invalid, so that it may come late. */
const OPTIONS = { ratchetWindowSize: 0, failureTolerance: -1, keySize: 256 } as const;

/** Each sender has a key, told apart by identity. */
export class PerSenderKeyProvider extends BaseKeyProvider {
  constructor() {
    super({ ...OPTIONS, sharedKey: false });
  }

  async setSenderMaterial(key: Uint8Array, identity: string): Promise<void> {
    this.onSetEncryptionKey(await importMaterial(key), identity);
  }
}

/** Both sides of a direct call send under one key. */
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
