import type { NostrEvent, NostrFilter } from '../contracts/events.ts';

/** A signature to verify: `id` is the signed message. */
export type SignatureTriple = Pick<NostrEvent, 'sig' | 'id' | 'pubkey'>;

export interface SigningJob {
  /** The id of the event to sign. */
  readonly hash: string;
  readonly sk: Uint8Array;
}

/**
 * BIP-340 signatures over hex strings, and related functions. Nothing throws: malformed input counts as invalid, or
 * gives null.
 */
export interface SignatureEngine {
  verify(triple: SignatureTriple): boolean;
  sign(job: SigningJob): string | null;
  /** The public key of a secret key. */
  publicKey(sk: Uint8Array): string | null;
  /** Whether 64 lowercase hex characters are a public key (BIP-340). About half of all values match no curve point. */
  isPublicKey(hex: string): boolean;
  /** The SHA-256 of a text, in hex. */
  hashOf(text: string): string;
  /**
   * HMAC-SHA-256. The state after the key's first block is cached by the key's array, unless the key is used only once.
   */
  hmac(key: Uint8Array, message: Uint8Array, comesOnce?: boolean): Uint8Array;
}

/** A request to a crypto worker. The answer has one result per triple or job, in order. */
export type CryptoWorkerJob = { readonly id: number } & (
  | { readonly op: 'verify'; readonly triples: readonly SignatureTriple[] }
  | { readonly op: 'sign'; readonly jobs: readonly (readonly [hash: string, sk: string])[] }
  | { readonly op: 'checkKeys'; readonly keys: readonly string[] }
  | { readonly op: 'publicKeys'; readonly secretKeys: readonly string[] }
);

export interface CryptoAnswer {
  readonly id: number;
  readonly results: readonly unknown[];
}

/** A relay's answer to a request. */
export interface AnswerFacts {
  readonly filters: readonly NostrFilter[];
  /** The public keys whose logins the relay hadn't accepted when the request was sent. */
  readonly lacked: readonly string[];
  /** Whether the relay has accepted any login since then. */
  readonly hasNewLogin: boolean;
  readonly isEmpty: boolean;
  /** Whether the reader also wants new events. It isn't kept waiting. */
  readonly isLasting: boolean;
  /** How long ago it came. */
  readonly ageMs: number;
}

/** What an answer is worth, since relays may hide events until a login. */
export type AnswerVerdict =
  | { readonly status: 'whole' }
  /** It is judged again after the next login, or after this time. */
  | { readonly status: 'unclear'; readonly waitMs: number }
  /** A login was accepted after the request had been sent, so it has to be sent again. */
  | { readonly status: 'outdated' }
  /** `isAll`: nobody who was asked for is logged in. */
  | { readonly status: 'hidden'; readonly pubkeys: readonly string[]; readonly isAll: boolean };
