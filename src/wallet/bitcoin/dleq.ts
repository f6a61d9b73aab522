// Proofs that two points share a secret factor (BIP-374).
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToNumberBE, concatBytes, equalBytes } from '@noble/curves/utils.js';

const { Point, utils } = schnorr;
const { BASE, Fn } = Point;
const { taggedHash } = utils;
const NOTHING = new Uint8Array();
const GENERATOR = BASE.toBytes(true);
const PROOF_BYTES = 64;

export interface DleqSecret {
  readonly a: Uint8Array;
  readonly B: Uint8Array;
  /** 32 fresh random bytes. */
  readonly auxRand: Uint8Array;
  readonly G?: Uint8Array;
  readonly message?: Uint8Array;
}

export interface DleqStatement {
  readonly A: Uint8Array;
  readonly B: Uint8Array;
  readonly C: Uint8Array;
  readonly proof: Uint8Array;
  readonly G?: Uint8Array;
  readonly message?: Uint8Array;
}

/** Proves that A = a·G and C = a·B. */
export function generateDleqProof({ a, auxRand, B, G = GENERATOR, message = NOTHING }: DleqSecret) {
  requireBytes('a', a);
  requireBytes('auxRand', auxRand);
  requirePoint('B', B);
  requirePoint('G', G);
  if (message !== NOTHING) requireBytes('message', message);
  const secret = bytesToNumberBE(a);
  if (!Fn.isValidNot0(secret)) throw new Error('DLEQ: secret scalar `a` is out of range.');
  const [pointB, pointG] = [readPoint('B', B), readPoint('G', G)];
  const A = pointG.multiply(secret).toBytes(true);
  const C = pointB.multiply(secret).toBytes(true);
  const mask = taggedHash('BIP0374/aux', auxRand);
  const masked = a.map((byte, at) => byte ^ mask[at]!);
  const k = Fn.create(bytesToNumberBE(taggedHash('BIP0374/nonce', masked, A, C, message)));
  if (k === 0n) throw new Error('DLEQ: derived nonce k is zero.');
  const challenge = hashChallenge([
    A,
    B,
    C,
    G,
    pointG.multiply(k).toBytes(true),
    pointB.multiply(k).toBytes(true),
    message,
  ]);
  const e = Fn.create(bytesToNumberBE(challenge));
  const proof = concatBytes(Fn.toBytes(e), Fn.toBytes(Fn.create(k + e * secret)));
  if (!verifyDleqProof({ A, B, C, proof, G, ...(message !== NOTHING && { message }) }))
    throw new Error('DLEQ: self-verification of generated proof failed.');
  return { proof, A, C };
}

export function verifyDleqProof({ A, B, C, G = GENERATOR, message = NOTHING, proof }: DleqStatement): boolean {
  try {
    if (proof.length !== PROOF_BYTES) return false;
    if (message !== NOTHING) requireBytes('message', message);
    const [pointA, pointB, pointC, pointG] = [A, B, C, G].map((point) => readPoint('', point)) as [P, P, P, P];
    const e = Fn.create(bytesToNumberBE(proof.subarray(0, 32)));
    const s = bytesToNumberBE(proof.subarray(32));
    if (!Fn.isValid(s)) return false;
    const first = pointG.multiplyUnsafe(s).subtract(pointA.multiplyUnsafe(e));
    const second = pointB.multiplyUnsafe(s).subtract(pointC.multiplyUnsafe(e));
    if (first.is0() || second.is0()) return false;
    const challenge = hashChallenge([A, B, C, G, first.toBytes(true), second.toBytes(true), message]);
    return equalBytes(challenge, proof.subarray(0, 32));
  } catch {
    return false; // One of the points is invalid.
  }
}

type P = typeof BASE;

const hashChallenge = (parts: readonly Uint8Array[]): Uint8Array => taggedHash('BIP0374/challenge', ...parts);

function readPoint(name: string, bytes: Uint8Array): P {
  requirePoint(name, bytes);
  try {
    return Point.fromBytes(bytes);
  } catch (error) {
    throw new Error(`DLEQ: ${name} is not a valid compressed point (${String(error)}).`, { cause: error });
  }
}

function requireBytes(name: string, { length }: Uint8Array): void {
  if (length !== 32) throw new Error(`DLEQ: ${name} must be 32 bytes (got ${length}).`);
}

function requirePoint(name: string, bytes: Uint8Array): void {
  if (bytes.length !== 33) throw new Error(`DLEQ: ${name} must be 33-byte compressed point (got ${bytes.length}).`);
  if (bytes[0] !== 2 && bytes[0] !== 3)
    throw new Error(`DLEQ: ${name} has invalid compression prefix 0x${bytes[0]!.toString(16).padStart(2, '0')}.`);
}
