// Pays silent payment addresses (BIP-352). The output is derived from the keys of the spent coins, so that only the
// recipient can find it.
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToNumberBE, concatBytes } from '@noble/curves/utils.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { SilentPaymentAddress } from '#src/accounts/lists/payments/silent-payment-address.ts';
import { isHex64 } from '#src/core/contracts/ids.ts';

const { Point, utils } = schnorr;
const { BASE, Fn } = Point;
const { taggedHash } = utils;
/** Maximum number of outputs for one scan key in a transaction. */
const MAX_GROUP = 2_323;
const ODD = 3;

export interface Outpoint {
  readonly txid: string;
  readonly vout: number;
}

export interface SilentPaymentInput extends Outpoint {
  readonly privateKey: Uint8Array;
  readonly isTaproot: boolean;
}

export interface SilentPaymentRecipient {
  readonly address: Pick<SilentPaymentAddress, 'scanPubKey' | 'spendPubKey'>;
}

export interface SilentPaymentOutput<Recipient> {
  /** The key of a Taproot output. */
  readonly xOnlyPubKey: Uint8Array;
  readonly recipient: Recipient;
}

/** `allOutpoints`: all inputs of the transaction, including those without an eligible key. */
export function deriveSilentPaymentOutputs<Recipient extends SilentPaymentRecipient>(
  inputs: readonly SilentPaymentInput[],
  recipients: readonly Recipient[],
  allOutpoints: readonly Outpoint[] = inputs,
): SilentPaymentOutput<Recipient>[] {
  require(inputs.length > 0, 'at least one eligible input is required.');
  if (recipients.length === 0) return [];
  const { aggregateScalar, inputHash } = aggregateSilentPaymentInputs(inputs, allOutpoints);
  const factor = Fn.mul(bytesToNumberBE(inputHash), bytesToNumberBE(aggregateScalar));
  require(factor !== 0n, 'input_hash · a is zero.');
  const counts = new Map<string, number>();
  return recipients.map((recipient) => {
    const { scanPubKey, spendPubKey } = recipient.address;
    const scanKey = bytesToHex(scanPubKey);
    const k = counts.get(scanKey) ?? 0;
    require(k < MAX_GROUP, `recipient group exceeds K_max=${MAX_GROUP}.`);
    counts.set(scanKey, k + 1);
    const secret = Point.fromBytes(scanPubKey).multiply(factor).toBytes(true);
    const tweak = bytesToNumberBE(taggedHash('BIP0352/SharedSecret', secret, ser32(k)));
    require(Fn.isValidNot0(tweak), 'invalid t_k.');
    const output = Point.fromBytes(spendPubKey).add(BASE.multiply(tweak));
    require(!output.is0(), 'B_spend + t_k·G is point at infinity.');
    return { xOnlyPubKey: utils.pointToBytes(output), recipient };
  });
}

export interface SilentPaymentAggregate {
  /** Sum of the input keys. */
  readonly aggregateScalar: Uint8Array;
  readonly inputHash: Uint8Array;
}

export function aggregateSilentPaymentInputs(
  inputs: readonly SilentPaymentInput[],
  outpoints: readonly Outpoint[] = inputs,
): SilentPaymentAggregate {
  require(inputs.length > 0, 'at least one eligible input is required.');
  const sum = inputs.map(countedKey).reduce((total, key) => Fn.add(total, key), 0n);
  require(sum !== 0n, 'sum of input private keys is zero.');
  // Hex strings sort like their bytes.
  const [lowest] = outpoints.map(({ txid, vout }) => bytesToHex(serializeOutpoint(txid, vout))).toSorted();
  if (!lowest) throw fault('no outpoints provided.');
  const inputHash = taggedHash('BIP0352/Inputs', hexToBytes(lowest), BASE.multiply(sum).toBytes(true));
  require(Fn.isValidNot0(bytesToNumberBE(inputHash)), 'invalid input_hash.');
  return { aggregateScalar: Fn.toBytes(sum), inputHash };
}

/** Part of the signed PSBT, so that others can check its silent outputs. */
export function silentPaymentEcdhShare(aggregateScalar: Uint8Array, scanPubKey: Uint8Array): Uint8Array {
  const scalar = bytesToNumberBE(aggregateScalar);
  require(Fn.isValidNot0(scalar), 'aggregate scalar out of range.');
  return Point.fromBytes(scanPubKey).multiply(scalar).toBytes(true);
}

/** Taproot outputs contain only the x coordinate of a key. It stands for the key with an even y. */
function countedKey({ isTaproot, privateKey }: SilentPaymentInput): bigint {
  require(privateKey.length === 32, 'input private key must be 32 bytes.');
  const key = bytesToNumberBE(privateKey);
  require(Fn.isValidNot0(key), 'input private key out of range.');
  return isTaproot && BASE.multiply(key).toBytes(true)[0] === ODD ? Fn.neg(key) : key;
}

/** In the byte order of transactions. */
function serializeOutpoint(txid: string, vout: number): Uint8Array {
  if (!isHex64(txid)) throw new Error('outpoint: txid must be 32-byte hex.');
  return concatBytes(hexToBytes(txid).reverse(), ser32(vout).reverse());
}

function ser32(value: number): Uint8Array {
  if (!Number.isInteger(value) || value < 0 || value > 0xffffffff) throw new Error(`ser32: out of range (${value}).`);
  const bytes = new Uint8Array(4);
  new DataView(bytes.buffer).setUint32(0, value);
  return bytes;
}

function require(holds: boolean, what: string): asserts holds {
  if (!holds) throw fault(what);
}

const fault = (what: string): Error => new Error(`Silent payment: ${what}`);
