// Each account has one bitcoin address: the Taproot output of its public key (BIP-341, without scripts).
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex, bytesToNumberBE, concatBytes, hexToBytes } from '@noble/curves/utils.js';
import { bech32m } from '@scure/base';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';

const { Point, utils } = schnorr;
const WITNESS_VERSION = 1;

/** `outputKey`: x coordinate of the output's key. */
export function p2trScriptPubKey(outputKey: Uint8Array): Uint8Array {
  if (outputKey.length !== 32) throw new Error('p2trScriptPubKey: xonly key must be 32 bytes.');
  return concatBytes(Uint8Array.of(0x51, 0x20), outputKey);
}

/** By public key. Computing one takes milliseconds, and components ask at each render. */
const outputKeys = new BoundedMap<string, Uint8Array>(100);

/** Throws if the bytes aren't a valid public key. */
export const taprootOutputKey = (pubkey: Uint8Array): Uint8Array =>
  outputKeys.recall(bytesToHex(pubkey), () => tweakPubkey(pubkey));

function tweakPubkey(pubkey: Uint8Array): Uint8Array {
  const internal = Point.fromBytes(concatBytes(Uint8Array.of(2), pubkey));
  const tweak = Point.Fn.create(bytesToNumberBE(utils.taggedHash('TapTweak', pubkey)));
  return utils.pointToBytes(internal.add(Point.BASE.multiply(tweak)));
}

/** Empty if the public key is invalid. */
export function bitcoinAddressForPubkey(pubkey: string): string {
  const key = pubkey.toLowerCase();
  if (!isHex64(key)) return '';
  try {
    return bech32m.encode('bc', [WITNESS_VERSION, ...bech32m.toWords(taprootOutputKey(hexToBytes(key)))]);
  } catch {
    return ''; // About half of all numbers aren't valid keys.
  }
}
