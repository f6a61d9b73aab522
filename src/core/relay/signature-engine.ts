// The fastest available code for hashes and signatures: the curve library at first, and the compiled module once it has
// loaded.
import { schnorr } from '@noble/curves/secp256k1.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { sleep } from '../clock.ts';
import type { Rumor } from '../contracts/events.ts';
import type { Pubkey } from '../contracts/ids.ts';
import { openSecp256k1 } from './secp256k1-module.ts';
import type { SignatureEngine } from './types.ts';

const keyedStates = new WeakMap<Uint8Array, ReturnType<typeof hmac.create>>();

export const curveLibraryEngine: SignatureEngine = {
  verify({ sig, id, pubkey }) {
    try {
      return schnorr.verify(hexToBytes(sig), hexToBytes(id), hexToBytes(pubkey));
    } catch {
      return false;
    }
  },
  sign({ hash, sk }) {
    try {
      return bytesToHex(schnorr.sign(hexToBytes(hash), sk));
    } catch {
      return null;
    }
  },
  publicKey(sk) {
    try {
      return bytesToHex(schnorr.getPublicKey(sk));
    } catch {
      return null;
    }
  },
  isPublicKey(hex) {
    try {
      schnorr.utils.lift_x(BigInt(`0x${hex}`));
      return true;
    } catch {
      return false;
    }
  },
  hashOf: (text) => bytesToHex(sha256(utf8ToBytes(text))),
  hmac(key, message, comesOnce = false) {
    if (comesOnce) return hmac(sha256, key, message);
    let keyed = keyedStates.get(key);
    if (!keyed) keyedStates.set(key, (keyed = hmac.create(sha256, key)));
    return keyed.clone().update(message).digest();
  },
};

let engine = curveLibraryEngine;
let loading: Promise<void> | undefined;
let awaited: Promise<void> | undefined;

/** The best engine available so far. The first call starts loading the compiled one. */
export function signatureEngine(): SignatureEngine {
  void loadSignatureEngine();
  return engine;
}

/** Resolves when the compiled engine is in use or can't be loaded. */
export function loadSignatureEngine(): Promise<void> {
  loading ??= openSecp256k1().then(
    (compiled) => {
      engine = compiled;
    },
    () => undefined, // without WebAssembly or the module's file, the library stays in use
  );
  return loading;
}

/** For workers: they wait briefly for the compiled engine, but not until a job's deadline. */
export const awaitSignatureEngine = (): Promise<void> =>
  (awaited ??= Promise.race([loadSignatureEngine(), sleep(1_000)]));

/** For keys created by the app: throws when the key is invalid. */
export function publicKeyOf(secretKey: Uint8Array): Pubkey {
  const pubkey = signatureEngine().publicKey(secretKey);
  if (pubkey === null) throw new Error('This is no secret key.');
  return pubkey as Pubkey;
}

/** The hash of an event's serialised fields (NIP-01). */
export const eventIdOf = ({ pubkey, created_at, kind, tags, content }: Omit<Rumor, 'id'>): string =>
  signatureEngine().hashOf(JSON.stringify([0, pubkey, created_at, kind, tags, content]));

const matching = new WeakSet<Rumor>();

/** Remembered, because several parts ask it of the same event. */
export function eventIdMatches(event: Rumor): boolean {
  try {
    if (!matching.has(event) && eventIdOf(event) === event.id) matching.add(event);
    return matching.has(event);
  } catch {
    return false;
  }
}
