// Checks against the published vectors of BIP-341, BIP-352 and BIP-374, and against the validation code of the network
// itself.
import { execFileSync } from 'node:child_process';
import { Transaction } from '@scure/btc-signer';
import { schnorr } from '@noble/curves/secp256k1.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, test } from 'vitest';
import { decodeSilentPaymentAddress } from '#src/accounts/lists/payments/silent-payment-address.ts';
import { findOnPath } from '../../../test/on-path.ts';
import { needs } from '../../../test/real-servers.ts';
import { satsOf } from '../amounts.ts';
import vectors from './bitcoin-vectors.json';
import { buildPaymentPsbt, finalizeAndExtract, type UnsignedPayment } from './build-payment.ts';
import { generateDleqProof, verifyDleqProof } from './dleq.ts';
import { planPayment } from './plan-payment.ts';
import { parsePsbtV2, serializePsbtV2 } from './psbt-v2.ts';
import { signNsecPsbt } from './sign-psbt.ts';
import { deriveSilentPaymentOutputs } from './silent-payments.ts';
import { bitcoinAddressForPubkey, p2trScriptPubKey, taprootOutputKey } from './taproot.ts';

test('bitcoinAddressForPubkey returns the Taproot address of a public key', () => {
  const pubkey = 'd6889cb081036e0faefa3a35157ad71086b123b2b144b649798b494c300a961d';
  const address = 'bc1p2wsldez5mud2yam29q22wgfh9439spgduvct83k3pm50fcxa5dps59h4z5';
  expect([pubkey, pubkey.toUpperCase(), pubkey.slice(1)].map(bitcoinAddressForPubkey)).toEqual([address, address, '']);
});

interface VectorInput {
  readonly txid: string;
  readonly vout: number;
  /** Undefined if the input has no eligible key. */
  readonly key?: string;
  readonly isTaproot?: boolean;
}

/** Expected result of vectors that must fail. */
const INVALID = 'INVALID';
function unlessRefused<Result>(act: () => Result): Result | typeof INVALID {
  try {
    return act();
  } catch (error) {
    if (!/(Silent payment|DLEQ): /.test(String(error))) throw error;
    return INVALID;
  }
}

test.each(vectors.silentPayments)('$comment', ({ inputs, outputs, recipients }) => {
  const spent: readonly VectorInput[] = inputs;
  const keyed = spent.flatMap(({ isTaproot = false, key, txid, vout }) =>
    key ? [{ txid, vout, privateKey: hexToBytes(key), isTaproot }] : [],
  );
  const paid = recipients.map((address) => ({ address: decodeSilentPaymentAddress(address) }));
  const derived = unlessRefused(() =>
    deriveSilentPaymentOutputs(keyed, paid, spent).map(({ xOnlyPubKey }) => bytesToHex(xOnlyPubKey)),
  );
  expect(outputs).toContainEqual(derived === INVALID ? [] : derived.toSorted());
});

test.each(vectors.proofs)('generateDleqProof: $comment', ({ a, auxRand, B, G, message, proof }) => {
  const prove = () => {
    const [secret, ...rest] = [a, auxRand, B, G, message].map(hexToBytes) as [Uint8Array, ...Uint8Array[]];
    const [aux, other, base, words] = rest as [Uint8Array, Uint8Array, Uint8Array, Uint8Array];
    const given = { a: secret, auxRand: aux, B: other, G: base, ...(words.length > 0 && { message: words }) };
    return bytesToHex(generateDleqProof(given).proof);
  };
  expect(unlessRefused(prove)).toBe(proof);
});

test.each(vectors.checks)('verifyDleqProof: $comment', ({ isTrue, message, ...rest }) => {
  const [A, B, C, G, proof] = [rest.A, rest.B, rest.C, rest.G, rest.proof].map(hexToBytes) as Uint8Array[];
  const statement = { A: A!, B: B!, C: C!, G: G!, proof: proof!, ...(message && { message: hexToBytes(message) }) };
  expect(verifyDleqProof(statement)).toBe(isTrue);
});

test.each([
  ['with change', 10_000, 9_000, { status: 'ready', fee: 308, change: 692 }],
  ['without change, which would be dust', 10_000, 9_200, { status: 'ready', fee: 222, change: 0 }],
  ['of everything except the fee', 10_000, 9_692, { status: 'ready' }],
  ['of one sat too many', 10_000, 9_693, { status: 'short' }],
  ['of a dust amount', 10_000, 545, { status: 'dust' }],
  ['of the minimum amount', 10_000, 546, { status: 'ready' }],
])('planPayment for a payment %s', (_, value, sats, plan) => {
  expect(planPayment({ coins: [{ value: satsOf(value) }], sats: satsOf(sats), rate: 2 })).toMatchObject(plan);
});

const SECRET = hexToBytes('6b973d88838f27366ed61c9ad6367663045cb456e28335c109e30717ae0c6baa');
const SENDER = bytesToHex(schnorr.getPublicKey(SECRET));
const SILENT =
  'sp1qqgste7k9hx0qftg6qmwlkqtwuy6cycyavzmzj85c6qdfhjdpdjtdgqjuexzk6murw56suy3e0rd2cgqvycxttddwsvgxe2usfpxumr70xc9pkqwv';
const coins = [1, 2].map((vout) => ({ txid: 'ab'.repeat(32), vout, value: satsOf(20_000) }));
const paymentTo = (address: string, change = 9_700): UnsignedPayment => ({
  sender: SENDER,
  address,
  sats: satsOf(30_000),
  coins,
  change: satsOf(change),
  replaces: 0,
});

const ownScript = bytesToHex(p2trScriptPubKey(taprootOutputKey(hexToBytes(SENDER))));

describe.each([
  ['a legacy address', '1A1zP1eP5QGefi2DMPTfTL5SLmv7DivfNa'],
  ['a Taproot address', bitcoinAddressForPubkey('d6889cb081036e0faefa3a35157ad71086b123b2b144b649798b494c300a961d')],
  ['a silent payment address', SILENT],
])('a payment to %s', (_, address) => {
  const payment = paymentTo(address);
  const asked = buildPaymentPsbt(payment);
  const signed = signNsecPsbt(asked, SECRET);

  test('is valid for the network', needs('check-transaction'), () => {
    const { transaction } = finalizeAndExtract(signed, asked, payment);
    const spent = coins.map(({ value }) => `${value}:${ownScript}`);
    expect(execFileSync(findOnPath('check-transaction')!, [transaction, ...spent], { encoding: 'utf8' }).trim()).toBe(
      'valid, fee 300',
    );
  });

  test('is rejected if the signer signed another transaction', () => {
    const other = paymentTo(address, 9_000);
    const otherPsbt = buildPaymentPsbt(other);
    expect(() => finalizeAndExtract(signNsecPsbt(otherPsbt, SECRET), asked, payment)).toThrow('another transaction');
  });

  test('can’t be signed with another key', () => {
    expect(() => signNsecPsbt(asked, hexToBytes('01'.repeat(32)))).toThrow(/not from the sender|No inputs/);
  });
});

test('a silent payment goes to a Taproot output, and its change returns to the sender', () => {
  const asked = buildPaymentPsbt(paymentTo(SILENT));
  const { outputs } = parsePsbtV2(signNsecPsbt(asked, SECRET));
  // The vectors cover the derivation. This part checks that the real keys of the coins are used.
  const tweaked = Transaction.fromRaw(
    hexToBytes(finalizeAndExtract(signNsecPsbt(asked, SECRET), asked, paymentTo(SILENT)).transaction),
  );
  expect(outputs.map(({ script }) => bytesToHex(script!).slice(0, 4))).toEqual(['5120', '5120']);
  expect(bytesToHex(tweaked.getOutput(1).script!)).toBe(ownScript);
});

const silent = buildPaymentPsbt(paymentTo(SILENT));
test.each([
  ['another PSBT version', '70736274ff00', 'only PSBT v2'],
  ['data without the magic bytes', '00'.repeat(9), 'bad magic'],
  ['an odd number of hex digits', '7', 'invalid hex string'],
  ['a wrong input count', silent.replace('01040102', '01040103'), 'input count mismatch (header says 3, got 2)'],
  ['truncated data', silent.slice(0, -20), 'unexpected end'],
  ['a missing input count', serializePsbtV2([], []).replace('01040100', '01310100'), 'missing PSBT_GLOBAL_INPUT_COUNT'],
])('parsePsbtV2 rejects %s', (_, hex, reason) => expect(() => parsePsbtV2(hex)).toThrow(reason));
