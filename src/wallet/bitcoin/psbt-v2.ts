// Partially signed transactions (PSBT, BIP-174) of version 2 (BIP-370). Their outputs can have scripts that only the
// signer can compute: those for silent payment addresses.
import { bytesToHex, concatBytes, hexToBytes as readHex } from '@noble/hashes/utils.js';

const MAGIC = Uint8Array.of(0x70, 0x73, 0x62, 0x74, 0xff);
const VERSION = 2;
/** Allows replacing the transaction until it is in a block. */
const DEFAULT_SEQUENCE = 0xfffffffd;
const TRANSACTION_VERSION = 2;

const GLOBAL = {
  unsignedTx: 0x00,
  txVersion: 0x02,
  lockTime: 0x03,
  inputCount: 0x04,
  outputCount: 0x05,
  modifiable: 0x06,
  ecdhShare: 0x07,
  dleqProof: 0x08,
  version: 0xfb,
} as const;
const INPUT = {
  witnessUtxo: 0x01,
  finalScriptSig: 0x07,
  finalScriptWitness: 0x08,
  txid: 0x0e,
  index: 0x0f,
  sequence: 0x10,
  tapKeySig: 0x13,
  tapInternalKey: 0x17,
} as const;
const OUTPUT = { amount: 0x03, script: 0x04, silentPayment: 0x09 } as const;
const ONLY_V2 = 'PSBT parse: only PSBT v2 is supported in this code path.';

export interface SilentPaymentGlobal {
  readonly scanPubKey: Uint8Array;
  readonly ecdhShare: Uint8Array;
  readonly dleqProof: Uint8Array;
}

export interface SpentOutput {
  readonly amount: bigint;
  readonly script: Uint8Array;
}

export interface PsbtInput {
  /** In the usual notation, with reversed bytes. */
  readonly txid: string;
  readonly vout: number;
  readonly sequence?: number;
  readonly witnessUtxo: SpentOutput;
  readonly tapInternalKey?: Uint8Array;
  readonly finalScriptWitness?: readonly Uint8Array[];
}

export type PsbtOutput =
  | { readonly type: 'script'; readonly amount: bigint; readonly script: Uint8Array }
  | { readonly type: 'sp'; readonly amount: bigint; readonly scanPubKey: Uint8Array; readonly spendPubKey: Uint8Array };

export interface ParsedInput extends Omit<PsbtInput, 'witnessUtxo' | 'tapInternalKey'> {
  readonly sequence: number;
  readonly witnessUtxo?: SpentOutput;
  readonly finalScriptSig?: Uint8Array;
  readonly tapKeySig?: Uint8Array;
}

export interface ParsedOutput {
  readonly amount: bigint;
  readonly script?: Uint8Array;
  /** Version, scan key and spend key of a silent payment address. */
  readonly silentPayment?: Uint8Array;
}

export interface ParsedPsbtV2 {
  readonly txVersion: number;
  readonly fallbackLocktime: number;
  readonly inputs: readonly ParsedInput[];
  readonly outputs: readonly ParsedOutput[];
}

/** With `silentPayments`, the transaction is signed and must not be changed any more. */
export function serializePsbtV2(
  inputs: readonly PsbtInput[],
  outputs: readonly PsbtOutput[],
  silentPayments: readonly SilentPaymentGlobal[] = [],
): string {
  const globals = [
    entry(GLOBAL.txVersion, u32le(TRANSACTION_VERSION)),
    entry(GLOBAL.lockTime, u32le(0)),
    entry(GLOBAL.inputCount, encodeCompactSize(inputs.length)),
    entry(GLOBAL.outputCount, encodeCompactSize(outputs.length)),
    ...(silentPayments.length > 0 ? [entry(GLOBAL.modifiable, Uint8Array.of(0))] : []),
    ...silentPayments.flatMap(({ dleqProof, ecdhShare, scanPubKey }) => {
      require(scanPubKey.length === 33, 'PSBT v2 global SP: scanPubKey must be 33 bytes.');
      require(ecdhShare.length === 33, 'PSBT v2 global SP: ecdhShare must be 33 bytes.');
      require(dleqProof.length === 64, 'PSBT v2 global SP: dleqProof must be 64 bytes.');
      return [entry(GLOBAL.ecdhShare, ecdhShare, scanPubKey), entry(GLOBAL.dleqProof, dleqProof, scanPubKey)];
    }),
    entry(GLOBAL.version, u32le(VERSION)),
  ];
  const maps = [globals, ...inputs.map(inputEntries), ...outputs.map(outputEntries)];
  return bytesToHex(concatBytes(MAGIC, ...maps.flatMap((map) => [...map, Uint8Array.of(0)])));
}

function inputEntries(input: PsbtInput): Uint8Array[] {
  const { finalScriptWitness = [], sequence = DEFAULT_SEQUENCE, tapInternalKey, vout, witnessUtxo } = input;
  const txid = hexToBytes(input.txid).reverse();
  require(txid.length === 32, 'PSBT v2 input: txid must be 32 bytes.');
  require(!tapInternalKey || tapInternalKey.length === 32, 'PSBT v2 input: tapInternalKey must be 32 bytes.');
  return [
    entry(INPUT.witnessUtxo, concatBytes(u64le(witnessUtxo.amount), withLength(witnessUtxo.script))),
    ...(finalScriptWitness.length > 0 ? [entry(INPUT.finalScriptWitness, witnessBytes(finalScriptWitness))] : []),
    entry(INPUT.txid, txid),
    entry(INPUT.index, u32le(vout)),
    entry(INPUT.sequence, u32le(sequence)),
    ...(tapInternalKey ? [entry(INPUT.tapInternalKey, tapInternalKey)] : []),
  ];
}

function outputEntries(output: PsbtOutput): Uint8Array[] {
  const amount = entry(OUTPUT.amount, u64le(output.amount));
  if (output.type === 'script') return [amount, entry(OUTPUT.script, output.script)];
  require(output.scanPubKey.length === 33, 'PSBT v2 output: scanPubKey must be 33 bytes.');
  require(output.spendPubKey.length === 33, 'PSBT v2 output: spendPubKey must be 33 bytes.');
  const info = concatBytes(Uint8Array.of(0), output.scanPubKey, output.spendPubKey);
  return [amount, entry(OUTPUT.silentPayment, info)];
}

export function isPsbtV2(bytes: Uint8Array): boolean {
  try {
    const version = readMap(bytes, MAGIC.length).entries.get(GLOBAL.version);
    return version?.length === 4 && readU32(version) === VERSION;
  } catch {
    return false; // The data ends too early.
  }
}

export function parsePsbtV2(hex: string): ParsedPsbtV2 {
  const bytes = hexToBytes(hex);
  require(bytes.length >= MAGIC.length, 'PSBT parse: truncated header (magic).');
  require(MAGIC.every((byte, at) => bytes[at] === byte), 'PSBT parse: bad magic.');
  require(isPsbtV2(bytes), ONLY_V2);
  const [globals, ...maps] = readMaps(bytes) as [PsbtMap, ...PsbtMap[]];
  require(!globals.has(GLOBAL.unsignedTx), 'PSBT parse: PSBT_GLOBAL_UNSIGNED_TX must not appear in PSBT v2.');
  const needed = (key: number, name: string): Uint8Array => {
    const value = globals.get(key);
    require(value !== undefined, `PSBT parse: missing PSBT_GLOBAL_${name}.`);
    return value;
  };
  const txVersion = readU32(needed(GLOBAL.txVersion, 'TX_VERSION'));
  const inputCount = decodeCompactSize(needed(GLOBAL.inputCount, 'INPUT_COUNT'), 0).value;
  const outputCount = decodeCompactSize(needed(GLOBAL.outputCount, 'OUTPUT_COUNT'), 0).value;
  const found = maps.length - outputCount;
  require(found === inputCount, `PSBT parse: input count mismatch (header says ${inputCount}, got ${found}).`);
  const lockTime = globals.get(GLOBAL.lockTime);
  return {
    txVersion,
    fallbackLocktime: lockTime ? readU32(lockTime) : 0,
    inputs: maps.slice(0, inputCount).map(parseInput),
    outputs: maps.slice(inputCount).map(parseOutput),
  };
}

function parseInput(map: PsbtMap, at: number): ParsedInput {
  const txid = map.get(INPUT.txid);
  require(txid?.length === 32, `PSBT parse: input ${at} missing PSBT_IN_PREVIOUS_TXID.`);
  const index = map.get(INPUT.index);
  require(index !== undefined, `PSBT parse: input ${at} missing PSBT_IN_OUTPUT_INDEX.`);
  const sequence = map.get(INPUT.sequence);
  const spent = map.get(INPUT.witnessUtxo);
  const finalScriptSig = map.get(INPUT.finalScriptSig);
  const witness = map.get(INPUT.finalScriptWitness);
  const tapKeySig = map.get(INPUT.tapKeySig);
  return {
    txid: bytesToHex(txid.toReversed()),
    vout: readU32(index),
    sequence: sequence ? readU32(sequence) : DEFAULT_SEQUENCE,
    ...(spent && { witnessUtxo: { amount: readU64(spent), script: readWithLength(spent, 8).bytes } }),
    ...(finalScriptSig && { finalScriptSig }),
    ...(witness && { finalScriptWitness: readWitness(witness) }),
    ...(tapKeySig && { tapKeySig }),
  };
}

function parseOutput(map: PsbtMap, at: number): ParsedOutput {
  const amount = map.get(OUTPUT.amount);
  require(amount !== undefined, `PSBT parse: output ${at} missing PSBT_OUT_AMOUNT.`);
  const script = map.get(OUTPUT.script);
  const silentPayment = map.get(OUTPUT.silentPayment);
  return { amount: readU64(amount), ...(script && { script }), ...(silentPayment && { silentPayment }) };
}

/** Returns the signed transaction in hex, as explorers expect it. */
export function extractPsbtV2Transaction(hex: string): string {
  const { fallbackLocktime, inputs, outputs, txVersion } = parsePsbtV2(hex);
  const witnesses = inputs.map(({ finalScriptSig, finalScriptWitness, tapKeySig }, at): readonly Uint8Array[] => {
    const witness = finalScriptWitness ?? (tapKeySig && !finalScriptSig ? [tapKeySig] : undefined);
    require(witness !== undefined ||
      finalScriptSig !== undefined, `PSBT v2 extract: input ${at} is not finalized (no scriptSig or witness).`);
    return witness ?? [];
  });
  const hasWitness = witnesses.some(({ length }) => length > 0);
  return bytesToHex(
    concatBytes(
      u32le(txVersion),
      Uint8Array.from(hasWitness ? [0, 1] : []),
      encodeCompactSize(inputs.length),
      ...inputs.flatMap(({ finalScriptSig, sequence, txid, vout }) => [
        hexToBytes(txid).reverse(),
        u32le(vout),
        withLength(finalScriptSig ?? new Uint8Array()),
        u32le(sequence),
      ]),
      encodeCompactSize(outputs.length),
      ...outputs.flatMap(({ amount, script }, at) => {
        require(script !==
          undefined, `PSBT v2 extract: output ${at} has no scriptPubKey — the signer must derive silent payment outputs before extraction.`);
        return [u64le(amount), withLength(script)];
      }),
      ...(hasWitness ? witnesses.map(witnessBytes) : []),
      u32le(fallbackLocktime),
    ),
  );
}

/** Values by key type. Keys with further data are left out, because nothing here needs them. */
type PsbtMap = ReadonlyMap<number, Uint8Array>;

function readMaps(bytes: Uint8Array): PsbtMap[] {
  const maps: PsbtMap[] = [];
  for (let at = MAGIC.length; at < bytes.length;) {
    const { end, entries } = readMap(bytes, at);
    maps.push(entries);
    at = end;
  }
  return maps;
}

function readMap(bytes: Uint8Array, start: number): { readonly entries: PsbtMap; readonly end: number } {
  const entries = new Map<number, Uint8Array>();
  for (let at = start; ;) {
    const key = readWithLength(bytes, at);
    if (key.bytes.length === 0) return { entries, end: key.end };
    const value = readWithLength(bytes, key.end);
    const isRepeated = key.bytes.length === 1 && entries.has(key.bytes[0]!);
    require(!isRepeated, 'PSBT parse: duplicate key.');
    if (key.bytes.length === 1) entries.set(key.bytes[0]!, value.bytes);
    at = value.end;
  }
}

const entry = (type: number, value: Uint8Array, keyData: Uint8Array = new Uint8Array()): Uint8Array =>
  concatBytes(withLength(concatBytes(Uint8Array.of(type), keyData)), withLength(value));

const withLength = (bytes: Uint8Array): Uint8Array => concatBytes(encodeCompactSize(bytes.length), bytes);

function readWithLength(from: Uint8Array, at: number): { readonly bytes: Uint8Array; readonly end: number } {
  const { size, value } = decodeCompactSize(from, at);
  const end = at + size + value;
  require(end <= from.length, 'PSBT parse: unexpected end of input.');
  return { bytes: from.slice(at + size, end), end };
}

const witnessBytes = (items: readonly Uint8Array[]): Uint8Array =>
  concatBytes(encodeCompactSize(items.length), ...items.map(withLength));

function readWitness(bytes: Uint8Array): Uint8Array[] {
  const { size, value: count } = decodeCompactSize(bytes, 0);
  const items: Uint8Array[] = [];
  for (let at = size; items.length < count;) {
    const item = readWithLength(bytes, at);
    items.push(item.bytes);
    at = item.end;
  }
  return items;
}

function encodeCompactSize(value: number): Uint8Array {
  require(value >= 0 && Number.isFinite(value), `compactSize: out of range (${value}).`);
  if (value < 0xfd) return Uint8Array.of(value);
  if (value <= 0xffff) return Uint8Array.of(0xfd, value & 0xff, value >> 8);
  require(value <= 0xffffffff, 'compactSize: value too large for safe-integer encoding.');
  return concatBytes(Uint8Array.of(0xfe), u32le(value));
}

function decodeCompactSize(bytes: Uint8Array, at: number): { readonly value: number; readonly size: number } {
  const first = bytes[at];
  require(first !== undefined, 'compactSize: unexpected end of input.');
  if (first < 0xfd) return { value: first, size: 1 };
  require(first !== 0xff, 'compactSize: 64-bit values not supported.');
  const size = first === 0xfd ? 3 : 5;
  const isWhole = at + size <= bytes.length;
  require(isWhole, `compactSize: truncated ${first === 0xfd ? 16 : 32}-bit value.`);
  const view = viewOf(bytes);
  return { value: first === 0xfd ? view.getUint16(at + 1, true) : view.getUint32(at + 1, true), size };
}

function u32le(value: number): Uint8Array {
  const bytes = new Uint8Array(4);
  viewOf(bytes).setUint32(0, value, true);
  return bytes;
}

function u64le(value: bigint): Uint8Array {
  require(value >= 0n, 'u64le: negative value.');
  const bytes = new Uint8Array(8);
  viewOf(bytes).setBigUint64(0, value, true);
  return bytes;
}

/** Both throw if there are too few bytes. */
const readU32 = (bytes: Uint8Array): number => viewOf(bytes).getUint32(0, true);
const readU64 = (bytes: Uint8Array): bigint => viewOf(bytes).getBigUint64(0, true);

const viewOf = ({ buffer, byteLength, byteOffset }: Uint8Array): DataView =>
  new DataView(buffer, byteOffset, byteLength);

export function hexToBytes(hex: string): Uint8Array {
  require(hex.length % 2 === 0, 'hexToBytes: invalid hex string.');
  require(/^[\da-f]*$/i.test(hex), 'hexToBytes: invalid character.');
  return readHex(hex);
}

function require(holds: boolean, what: string): asserts holds {
  if (!holds) throw new Error(what);
}
