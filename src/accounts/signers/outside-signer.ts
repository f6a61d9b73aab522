import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Cipher, Signer, SignOptions } from '#src/core/contracts/signer.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { RemoteSignerAddress } from './outside-signers.ts';

const loadSigners = lazyModule('elsewhere', () => import('./outside-signers.ts'));

type OutsideSigners = typeof import('./outside-signers.ts');
type CipherName = 'nip04' | 'nip44';

let outsideSigners: OutsideSigners | undefined;

/** A signer that was never used isn't connected. */
export const isRemoteSignerConnected = (address: RemoteSignerAddress): boolean =>
  outsideSigners?.isRemoteSignerConnected(address) ?? false;

/** A signer outside the app. The code for it is loaded on first use. */
export class OutsideSigner implements Signer {
  readonly #open: (signers: OutsideSigners) => Signer;
  readonly #offers: (cipher: CipherName) => boolean;
  #signer: Signer | undefined;

  /** `offers` returns whether the signer supports an encryption, as far as known before it is asked. */
  constructor(open: (signers: OutsideSigners) => Signer, offers: (cipher: CipherName) => boolean = () => true) {
    this.#open = open;
    this.#offers = offers;
  }

  async getPublicKey(): Promise<string> {
    return (await this.#opened()).getPublicKey();
  }

  async signEvent(template: EventTemplate, options?: SignOptions): Promise<NostrEvent> {
    return (await this.#opened()).signEvent(template, options);
  }

  async getRelays(): Promise<Record<string, { read: boolean; write: boolean }>> {
    return (await (await this.#opened()).getRelays?.()) ?? {};
  }

  async signPsbt(psbtHex: string): Promise<string> {
    return (await this.#opened()).signPsbt!(psbtHex);
  }

  readonly #nip04 = this.#cipher('nip04');
  readonly #nip44 = this.#cipher('nip44');

  get nip04(): Cipher | undefined {
    return this.#offers('nip04') ? this.#nip04 : undefined;
  }

  get nip44(): Cipher | undefined {
    return this.#offers('nip44') ? this.#nip44 : undefined;
  }

  #cipher(name: CipherName): Cipher {
    return {
      encrypt: async (peer, text) => (await this.#opened())[name]!.encrypt(peer, text),
      decrypt: async (peer, text) => (await this.#opened())[name]!.decrypt(peer, text),
    };
  }

  async #opened(): Promise<Signer> {
    outsideSigners ??= await loadSigners();
    return (this.#signer ??= this.#open(outsideSigners));
  }
}
