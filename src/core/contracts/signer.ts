import type { EventTemplate, NostrEvent } from './events.ts';

export interface Cipher {
  encrypt(peer: string, text: string): Promise<string>;
  /** `cache: false` keeps the plain text out of the persistent decrypt cache. */
  decrypt(peer: string, text: string, options?: { cache?: boolean }): Promise<string>;
}

export interface SignOptions {
  /** After an abort the signature is no longer needed, and the user must not be asked for it again. */
  readonly signal?: AbortSignal | undefined;
}

/** The only access to an account's key. Every call may have to ask the user, another app or another device first. */
export interface Signer {
  getPublicKey(): Promise<string>;
  signEvent(template: EventTemplate, options?: SignOptions): Promise<NostrEvent>;
  readonly nip04?: Cipher;
  readonly nip44?: Cipher;
  getRelays?(): Promise<Record<string, { read: boolean; write: boolean }>>;
  signPsbt?(hex: string): Promise<string>;
  isDecryptCached?(method: 'nip04' | 'nip44', peer: string, text: string): Promise<boolean>;
}
