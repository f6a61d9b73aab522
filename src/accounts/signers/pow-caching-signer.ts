import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer, SignOptions } from '#src/core/contracts/signer.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { translate } from '#src/i18n/translate.ts';
import { decryptCacheKey, keepDecrypted, readDecrypted, type DecryptMethod } from './decrypt-cache.ts';
import { requireAccountInUse } from './left-accounts.ts';
import { powPrepare } from './proof-of-work.ts';

const OTHER_ACCOUNT = {
  id: 'signer.otherAccount',
  defaultMessage:
    'Your signer answered for another account, so nothing was sent. Switch it back to this account and try again.',
};

export const otherAccountError = (): Error => new Error(translate(OTHER_ACCOUNT));

/**
 * Adds what all signers of accounts have in common: proof of work, the decrypt cache, and the check for the right
 * account.
 */
export class PowCachingSigner implements Signer {
  readonly #signer: Signer;
  readonly #pubkey: string;
  readonly #inFlight = new Map<string, Promise<string>>();
  readonly #nip04 = this.#cachingCipher('nip04');
  readonly #nip44 = this.#cachingCipher('nip44');

  constructor(signer: Signer, pubkey: string) {
    this.#signer = signer;
    this.#pubkey = pubkey;
  }

  async getPublicKey(): Promise<string> {
    return this.#signer.getPublicKey();
  }

  async signEvent(template: EventTemplate, options?: SignOptions): Promise<NostrEvent> {
    const prepared = await powPrepare(template, this.#pubkey);
    requireAccountInUse(this.#pubkey);
    const event = await this.#signer.signEvent(prepared, options);
    requireAccountInUse(this.#pubkey); // The approval may have taken minutes.
    if (event.pubkey !== this.#pubkey) throw otherAccountError();
    return event;
  }

  async getRelays(): Promise<Record<string, { read: boolean; write: boolean }>> {
    return (await this.#signer.getRelays?.()) ?? {};
  }

  async signPsbt(psbtHex: string): Promise<string> {
    requireAccountInUse(this.#pubkey);
    if (!this.#signer.signPsbt) throw new Error('This signer does not support PSBT signing.');
    const signed = await this.#signer.signPsbt(psbtHex);
    requireAccountInUse(this.#pubkey); // The approval may have taken minutes.
    return signed;
  }

  get nip04(): Cipher | undefined {
    return this.#signer.nip04 && this.#nip04;
  }

  get nip44(): Cipher | undefined {
    return this.#signer.nip44 && this.#nip44;
  }

  async isDecryptCached(method: DecryptMethod, peer: string, ciphertext: string): Promise<boolean> {
    const key = decryptCacheKey(method, this.#pubkey, peer, ciphertext);
    return this.#inFlight.has(key) || (await readDecrypted(key)) !== undefined;
  }

  #cachingCipher(method: DecryptMethod): Cipher {
    return {
      encrypt: async (peer, text) => {
        requireAccountInUse(this.#pubkey);
        return this.#own(method).encrypt(peer, text);
      },
      decrypt: (peer, ciphertext, { cache = true } = {}) => {
        const key = decryptCacheKey(method, this.#pubkey, peer, ciphertext);
        const inFlight = this.#inFlight.get(key);
        if (inFlight) return inFlight;
        const decrypt = () => this.#decrypt(method, peer, ciphertext);
        const result = cache
          ? this.#decryptOnce(method, key, decrypt)
          : decryptSampled(`${method}.decrypt (uncached)`, decrypt);
        const settled = result.finally(() => this.#inFlight.delete(key));
        this.#inFlight.set(key, settled);
        return settled;
      },
    };
  }

  async #decryptOnce(method: DecryptMethod, key: string, decrypt: () => Promise<string>): Promise<string> {
    const known = await readDecrypted(key);
    if (known !== undefined) {
      perfSample(`signer.${method}.decrypt (cache hit)`, 0, 1, 'decrypts');
      return known;
    }
    const text = await decryptSampled(`${method}.decrypt`, decrypt);
    keepDecrypted(key, text);
    return text;
  }

  async #decrypt(method: DecryptMethod, peer: string, ciphertext: string): Promise<string> {
    requireAccountInUse(this.#pubkey);
    const text = await this.#own(method).decrypt(peer, ciphertext);
    requireAccountInUse(this.#pubkey); // Its stored texts may have been deleted meanwhile.
    return text;
  }

  #own(method: DecryptMethod): Cipher {
    const cipher = this.#signer[method];
    if (!cipher) throw new Error(`This signer does not offer ${method}.`);
    return cipher;
  }
}

async function decryptSampled(label: string, decrypt: () => Promise<string>): Promise<string> {
  const startMs = performance.now();
  const text = await decrypt();
  perfSample(`signer.${label}`, performance.now() - startMs, 1, 'decrypts');
  return text;
}

/** Whether the signer can tell beforehand that a decryption needs no approval. */
export const hasDecryptCache = (signer: Signer): signer is Signer & Required<Pick<Signer, 'isDecryptCached'>> =>
  signer.isDecryptCached !== undefined;

export const supportsPsbt = (signer: Signer): signer is Signer & Required<Pick<Signer, 'signPsbt'>> =>
  signer.signPsbt !== undefined;
