// Each mini-app has its own origin on this device, and so a storage that no other app can read.
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { AppEncryption } from '#src/chat/timeline/room/apps-context.ts';
import { SANDBOX_DOMAIN } from '#src/core/config/build-config.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { SANDBOX_SEED_KEY } from '#src/core/names/storage-keys.ts';

export interface AppIdentity {
  /** Identifies the conversation. */
  readonly scopeKey: string;
  readonly sessionId: string;
  readonly url: string;
  readonly encryption: AppEncryption | undefined;
  /** Undefined when signed out. */
  readonly pubkey: string | undefined;
}

const ID_LENGTH = 50;

/** The first part of the host name. It can't be guessed without the seed. */
export function appOriginId(seed: string, { encryption, pubkey = '', scopeKey, sessionId, url }: AppIdentity): string {
  const parts = [scopeKey, sessionId, url, encryption?.key ?? '', encryption?.nonce ?? '', pubkey];
  const hash = hmac(sha256, utf8ToBytes(seed), utf8ToBytes(`webxdc|${JSON.stringify(parts)}`));
  return BigInt(`0x${bytesToHex(hash)}`)
    .toString(36)
    .padStart(ID_LENGTH, '0');
}

/** Subdomains of "localhost" have no certificate. */
const SCHEME = /\.localhost(:\d+)?$/.test(SANDBOX_DOMAIN) ? 'http' : 'https';

export const appOrigin = (id: string): string => `${SCHEME}://${id}.${SANDBOX_DOMAIN}`;

let unstoredSeed: string | undefined;

/** Stays the same as long as this device keeps its storage. */
export function sandboxSeed(): string {
  const known = readLocal(SANDBOX_SEED_KEY) ?? unstoredSeed;
  if (known) return known;
  const seed = crypto.randomUUID();
  if (!writeLocal(SANDBOX_SEED_KEY, seed)) unstoredSeed = seed;
  return seed;
}
