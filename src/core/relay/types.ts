import type { NostrEvent } from '../contracts/events.ts';

/** One signature to check: `id` is the signed message. */
export type SignatureTriple = Pick<NostrEvent, 'sig' | 'id' | 'pubkey'>;

export interface SigningJob {
  /** The id of the event to sign. */
  readonly hash: string;
  readonly sk: Uint8Array;
}

/** BIP-340 signatures over hex texts, and what goes with them. Nothing here throws: what is malformed is not valid, or gets no signature. */
export interface SignatureEngine {
  verify(triple: SignatureTriple): boolean;
  sign(job: SigningJob): string | null;
  /** The public key that belongs to a secret one. */
  publicKey(sk: Uint8Array): string | null;
  /** Whether 64 lowercase hex characters are a public key (BIP-340): about half of all numbers belong to no point. */
  isPublicKey(hex: string): boolean;
  /** Whether the SHA-256 of a text is `hex`. */
  isHashOf(text: string, hex: string): boolean;
  /** HMAC-SHA-256. What a key makes of its first block is kept for as long as the same array, unless it comes only once. */
  hmac(key: Uint8Array, message: Uint8Array, comesOnce?: boolean): Uint8Array;
}

/** What a crypto worker is asked; the answer holds one result for each triple or job, in their order. */
export type CryptoWorkerJob = { readonly id: number } & (
  | { readonly op: 'verify'; readonly triples: readonly SignatureTriple[] }
  | { readonly op: 'sign'; readonly jobs: readonly SigningJob[] }
);

export interface CryptoAnswer {
  readonly id: number;
  readonly results: readonly unknown[];
}
