// Builds unsigned payments from the account's own address.
import { Transaction } from '@scure/btc-signer';
import { bytesToHex } from '@noble/hashes/utils.js';
import {
  decodeSilentPaymentAddress,
  isSilentPaymentAddressLike,
} from '#src/accounts/lists/payments/silent-payment-address.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Sats } from '../amounts.ts';
import type { Coin } from './explorer.ts';
import { extractPsbtV2Transaction, hexToBytes, serializePsbtV2 } from './psbt-v2.ts';
import { bitcoinAddressForPubkey, p2trScriptPubKey, taprootOutputKey } from './taproot.ts';

const TEXTS = messageDescriptorMap({
  testnet: {
    id: 'bitcoin.spTestnet',
    defaultMessage: 'Silent payment send: testnet addresses are not supported.',
  },
  version: {
    id: 'bitcoin.spVersion',
    defaultMessage: 'Silent payment send: address version {version} is not yet supported.',
  },
  changed: {
    id: 'bitcoin.otherTransaction',
    defaultMessage: 'Your signer signed another transaction than was asked for. Nothing was sent.',
  },
});

export interface UnsignedPayment {
  /** The payer's public key. */
  readonly sender: string;
  /** May be a silent payment address. */
  readonly address: string;
  readonly sats: Sats;
  /** The payment spends all of them. */
  readonly coins: readonly Coin[];
  readonly change: Sats;
  /** How many dropped payments it replaces, by spending the same coins. */
  readonly replaces: number;
}

/**
 * A replacement for the same amount and fee would otherwise be the same transaction again. Has no other effect, since
 * payments have no lock time.
 */
const sequenceOf = (replaces: number) => (replaces > 0 ? { sequence: 0xfffffffd - replaces } : {});

/** Returns hex for the account's signer. */
export const buildPaymentPsbt = (payment: UnsignedPayment): string =>
  isSilentPaymentAddressLike(payment.address) ? buildSilentPaymentPsbt(payment) : buildSinglePaymentPsbt(payment);

function buildSinglePaymentPsbt({ address, change, coins, replaces, sats, sender }: UnsignedPayment): string {
  const transaction = new Transaction();
  const { script, tapInternalKey } = ownOutput(sender);
  for (const { txid, value, vout } of coins)
    transaction.addInput({
      txid,
      index: vout,
      ...sequenceOf(replaces),
      tapInternalKey,
      witnessUtxo: { amount: BigInt(value), script },
    });
  transaction.addOutputAddress(address, BigInt(sats));
  if (change > 0) transaction.addOutputAddress(bitcoinAddressForPubkey(sender), BigInt(change));
  return bytesToHex(transaction.toPSBT());
}

function buildSilentPaymentPsbt({ address, change, coins, replaces, sats, sender }: UnsignedPayment): string {
  const { network, scanPubKey, spendPubKey, version } = decodeSilentPaymentAddress(address);
  if (network === 'testnet') throw new Error(translate(TEXTS.testnet));
  if (version !== 0) throw new Error(translate(TEXTS.version, { version }));
  const { script, tapInternalKey } = ownOutput(sender);
  return serializePsbtV2(
    coins.map(({ txid, value, vout }) => ({
      txid,
      vout,
      ...sequenceOf(replaces),
      tapInternalKey,
      witnessUtxo: { amount: BigInt(value), script },
    })),
    [
      { type: 'sp', amount: BigInt(sats), scanPubKey, spendPubKey },
      ...(change > 0 ? [{ type: 'script', amount: BigInt(change), script } as const] : []),
    ],
  );
}

export interface SignedTransaction {
  readonly txid: string;
  /** As hex. */
  readonly transaction: string;
}

/** Extracts the transaction from the signer's answer. Throws if the signer didn't sign what was requested. */
export function finalizeAndExtract(signedPsbt: string, askedPsbt: string, payment: UnsignedPayment): SignedTransaction {
  const raw = isSilentPaymentAddressLike(payment.address)
    ? extractPsbtV2Transaction(signedPsbt)
    : finalize(Transaction.fromPSBT(hexToBytes(signedPsbt)));
  const signed = Transaction.fromRaw(hexToBytes(raw));
  if (!isAsked(signed, askedPsbt, payment)) throw new Error(translate(TEXTS.changed));
  return { txid: signed.id, transaction: raw };
}

function finalize(transaction: Transaction): string {
  if (!transaction.isFinal) transaction.finalize();
  return transaction.hex;
}

/**
 * Whether the signer has signed what was requested. Of a silent payment, only the signer knows the output's script;
 * everything else has to match.
 */
function isAsked(signed: Transaction, askedPsbt: string, { address, change, coins, sats, sender }: UnsignedPayment) {
  if (!isSilentPaymentAddressLike(address)) {
    const asked = Transaction.fromPSBT(hexToBytes(askedPsbt));
    return bytesToHex(asked.unsignedTx) === bytesToHex(signed.unsignedTx);
  }
  const spent = Array.from({ length: signed.inputsLength }, (_, at) => signed.getInput(at));
  const own = bytesToHex(ownOutput(sender).script);
  const outputs = Array.from({ length: signed.outputsLength }, (_, at) => signed.getOutput(at));
  return (
    spent.length === coins.length &&
    coins.every(({ txid, vout }, at) => bytesToHex(spent[at]!.txid!) === txid && spent[at]!.index === vout) &&
    outputs.length === (change > 0 ? 2 : 1) &&
    outputs[0]?.amount === BigInt(sats) &&
    (change === 0 || (outputs[1]?.amount === BigInt(change) && bytesToHex(outputs[1].script!) === own))
  );
}

function ownOutput(sender: string) {
  const tapInternalKey = hexToBytes(sender);
  return { script: p2trScriptPubKey(taprootOutputKey(tapInternalKey)), tapInternalKey };
}
