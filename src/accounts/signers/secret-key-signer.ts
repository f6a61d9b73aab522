// Signers for keys on this device.
import { getPublicKey } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { decryptNip44, encryptNip44 } from '#src/core/nostr/nip44.ts';
import { lazyModule } from '#src/core/waves.ts';
import { ConversationKeys } from './conversation-keys.ts';
import { powPrepare } from './proof-of-work.ts';
import { signNsecPsbt } from './psbt-signing.ts';
import { signWithSecretKey } from './sign-with-secret-key.ts';

/** Only old apps still use this encryption. */
const loadNip04 = lazyModule('page', () => import('#src/core/nostr/nip04.ts'));

/** A function is called when the key is first needed. */
export type SecretKeySource = Uint8Array | (() => Promise<Uint8Array>);

interface OpenedKey {
  readonly secretKey: Uint8Array;
  readonly pubkey: string;
}

export class SecretKeySigner implements Signer {
  readonly #source: SecretKeySource;
  readonly #conversationKeys = new ConversationKeys();
  #opening: Promise<OpenedKey> | undefined;

  constructor(source: SecretKeySource) {
    this.#source = source;
  }

  async getPublicKey(): Promise<string> {
    return (await this.openKey()).pubkey;
  }

  async signEvent(template: EventTemplate): Promise<NostrEvent> {
    const { secretKey, pubkey } = await this.openKey();
    return signWithSecretKey(template, secretKey, pubkey);
  }

  readonly nip04: Cipher = {
    encrypt: async (peer, text) => (await loadNip04()).encrypt((await this.openKey()).secretKey, peer, text),
    decrypt: async (peer, text) => (await loadNip04()).decrypt((await this.openKey()).secretKey, peer, text),
  };

  readonly nip44: Cipher = {
    encrypt: async (peer, text) => encryptNip44(await this.#conversationKey(peer), text),
    decrypt: async (peer, text) => decryptNip44(await this.#conversationKey(peer), text),
  };

  /** After a failure the next call tries again, because the device's secret store may have been locked. */
  protected openKey(): Promise<OpenedKey> {
    if (!this.#opening) {
      const opening = this.#open();
      this.#opening = opening;
      opening.catch(() => {
        if (this.#opening === opening) this.#opening = undefined;
      });
    }
    return this.#opening;
  }

  async #open(): Promise<OpenedKey> {
    const secretKey = typeof this.#source === 'function' ? await this.#source() : this.#source;
    return { secretKey, pubkey: getPublicKey(secretKey) };
  }

  async #conversationKey(peer: string): Promise<Uint8Array> {
    return this.#conversationKeys.get((await this.openKey()).secretKey, peer);
  }
}

/** The signer of an account whose key is on this device. */
export class NsecSigner extends SecretKeySigner {
  async signPsbt(psbtHex: string): Promise<string> {
    return signNsecPsbt(psbtHex, (await this.openKey()).secretKey);
  }
}

/** For keys that the app derives or keeps for itself. Its events get the usual proof of work. */
export class PowSecretKeySigner extends SecretKeySigner {
  override async signEvent(template: EventTemplate): Promise<NostrEvent> {
    return super.signEvent(await powPrepare(template, await this.getPublicKey()));
  }
}
