// Proofs of zaps in encrypted channels, where no outsider can confirm a payment. A proof only shows that its sender
// knows the preimage of an invoice. Anyone can create both, so the amount is the payer's word.
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { isHex64 } from '#src/core/contracts/ids.ts';
import { ONCHAIN_ZAP_KIND, ZAP_RECEIPT_KIND } from '#src/core/nostr/kinds.ts';
import { tagNumber, type Tags, tagValue } from '#src/core/nostr/tags.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';

interface ZapEvent {
  readonly kind: number;
  readonly tags: Tags;
}

/** The payment hash of a receipt, or undefined if its parts don't match. */
export function verifyPrivateZapReceipt({ kind, tags }: ZapEvent): string | undefined {
  const preimage = tagValue(tags, 'preimage');
  const amountMsats = tagNumber(tags, 'amount');
  if (kind !== ZAP_RECEIPT_KIND || !isHex64(preimage) || !amountMsats) return undefined;
  const invoice = parseBolt11(tagValue(tags, 'bolt11') ?? '');
  if (invoice.amountMsats !== amountMsats) return undefined;
  return isPreimageOf(preimage, invoice.paymentHash) ? invoice.paymentHash : undefined;
}

export const isPreimageOf = (preimage: unknown, paymentHash: string | undefined): preimage is string =>
  isHex64(preimage) && bytesToHex(sha256(hexToBytes(preimage))) === paymentHash;

/** The transaction of an on-chain zap. Its amount is the sender's word. */
export function onchainZapTxid({ kind, tags }: ZapEvent): string | undefined {
  const [, txid] = /^bitcoin:tx:([0-9a-f]{64})$/.exec(tagValue(tags, 'i') ?? '') ?? [];
  return kind === ONCHAIN_ZAP_KIND && (tagNumber(tags, 'amount') ?? 0) > 0 ? txid : undefined;
}
