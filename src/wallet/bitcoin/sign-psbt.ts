// Signs bitcoin transactions with an account's secret key.
import { Transaction } from '@scure/btc-signer';
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToNumberBE, equalBytes } from '@noble/curves/utils.js';
import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { generateDleqProof } from './dleq.ts';
import { hexToBytes, isPsbtV2, type ParsedOutput, parsePsbtV2, type PsbtOutput, serializePsbtV2 } from './psbt-v2.ts';
import {
  aggregateSilentPaymentInputs,
  deriveSilentPaymentOutputs,
  silentPaymentEcdhShare,
  type SilentPaymentRecipient,
} from './silent-payments.ts';
import { p2trScriptPubKey, taprootOutputKey } from './taproot.ts';

const { Fn } = schnorr.Point;
const SILENT_PAYMENT_BYTES = 67;

/** Takes and returns hex. */
export function signNsecPsbt(psbtHex: string, secretKey: Uint8Array): string {
  const psbt = hexToBytes(psbtHex);
  if (isPsbtV2(psbt)) return signSilentPaymentPsbt(psbtHex, secretKey);
  const transaction = Transaction.fromPSBT(psbt);
  if (transaction.sign(secretKey) === 0) throw new Error('No inputs in this PSBT are owned by the signer.');
  return bytesToHex(transaction.toPSBT());
}

function signSilentPaymentPsbt(psbtHex: string, secretKey: Uint8Array): string {
  const psbt = parsePsbtV2(psbtHex);
  const pubkey = schnorr.getPublicKey(secretKey);
  const ownScript = p2trScriptPubKey(taprootOutputKey(pubkey));
  const inputs = psbt.inputs.map(({ sequence, txid, vout, witnessUtxo }) => {
    if (!witnessUtxo) throw fault('input is missing witnessUtxo.');
    if (!equalBytes(witnessUtxo.script, ownScript)) throw fault('input is not from the sender (script mismatch).');
    return { sequence, txid, vout, witnessUtxo };
  });
  const spendingKey = keyPathSecret(secretKey, pubkey);
  const keyed = inputs.map(({ txid, vout }) => ({ txid, vout, privateKey: spendingKey, isTaproot: true }));
  const recipients = new Map(
    psbt.outputs.flatMap((output) => (output.script ? [] : [[output, { address: readRecipient(output) }] as const])),
  );
  const derived = deriveSilentPaymentOutputs(keyed, [...recipients.values()]);
  const outputs = psbt.outputs.map((output): PsbtOutput & { readonly type: 'script' } => {
    const key = derived.find(({ recipient }) => recipient === recipients.get(output))?.xOnlyPubKey;
    const script = output.script ?? (key && p2trScriptPubKey(key));
    if (!script) throw fault('derived SP output has no matching recipient.');
    return { type: 'script', amount: output.amount, script };
  });

  const transaction = new Transaction();
  for (const { sequence, txid, vout: index, witnessUtxo } of inputs)
    transaction.addInput({ txid, index, sequence, witnessUtxo, tapInternalKey: pubkey });
  for (const { amount, script } of outputs) transaction.addOutput({ amount, script });
  if (transaction.sign(secretKey) === 0) throw fault('no inputs were signed.');
  transaction.finalize();
  const signed = inputs.map((input, at) => ({
    ...input,
    finalScriptWitness: transaction.getInput(at).finalScriptWitness ?? [],
  }));
  return serializePsbtV2(signed, outputs, proveShares(keyed, [...recipients.values()]));
}

/** Proves to readers of the signed PSBT that its outputs belong to the recipients' addresses. */
function proveShares(
  inputs: Parameters<typeof aggregateSilentPaymentInputs>[0],
  recipients: readonly SilentPaymentRecipient[],
) {
  const { aggregateScalar } = aggregateSilentPaymentInputs(inputs);
  const scanKeys = new Map(recipients.map(({ address: { scanPubKey } }) => [bytesToHex(scanPubKey), scanPubKey]));
  return Array.from(scanKeys.values(), (scanPubKey) => ({
    scanPubKey,
    ecdhShare: silentPaymentEcdhShare(aggregateScalar, scanPubKey),
    dleqProof: generateDleqProof({ a: aggregateScalar, B: scanPubKey, auxRand: randomBytes(32) }).proof,
  }));
}

function readRecipient({ silentPayment }: ParsedOutput): SilentPaymentRecipient['address'] {
  if (!silentPayment) throw fault('output is missing both PSBT_OUT_SCRIPT and PSBT_OUT_SP_V0_INFO.');
  if (silentPayment.length !== SILENT_PAYMENT_BYTES) throw fault('invalid PSBT_OUT_SP_V0_INFO length.');
  const [version] = silentPayment;
  if (version !== 0) throw fault(`silent payment version ${version} is not supported by the local signer.`);
  return { scanPubKey: silentPayment.slice(1, 34), spendPubKey: silentPayment.slice(34) };
}

/** The secret key that spends the account's Taproot outputs (BIP-341). */
function keyPathSecret(secretKey: Uint8Array, pubkey: Uint8Array): Uint8Array {
  const key = bytesToNumberBE(secretKey);
  const isOdd = schnorr.Point.BASE.multiply(key).toBytes(true)[0] === 3;
  const tweak = Fn.create(bytesToNumberBE(schnorr.utils.taggedHash('TapTweak', pubkey)));
  return Fn.toBytes(Fn.add(isOdd ? Fn.neg(key) : key, tweak));
}

const fault = (what: string): Error => new Error(`NSecSignerBtc: ${what}`);
