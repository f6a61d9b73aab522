// Lightning invoices (BOLT 11), as a payment service issues them. Nothing here checks their signatures, so they are
// empty.
import { createHash, randomBytes } from 'node:crypto';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { bech32 } from '@scure/base';
import { writeBech32 } from '#src/core/nostr/bech32.ts';

export interface Invoice {
  readonly text: string;
  readonly paymentHash: string;
  /** The payer receives it as proof of the payment. */
  readonly preimage: string;
  readonly amountMsats: number;
}

const SIGNATURE_WORDS = 104;
const PAYMENT_HASH = 1;
const EXPIRY = 6;

export function makeInvoice(
  amountMsats: number,
  { issuedSecs = Math.floor(Date.now() / 1000), expirySecs = 600 } = {},
): Invoice {
  const preimage = randomBytes(32);
  const paymentHash = createHash('sha256').update(preimage).digest();
  const words = [
    ...toWords(issuedSecs, 7),
    ...field(PAYMENT_HASH, bech32.toWords(paymentHash)),
    ...field(EXPIRY, toWords(expirySecs, 6)),
    ...Array.from({ length: SIGNATURE_WORDS }, () => 0),
  ];
  return {
    // The amount's unit "p" is a tenth of a millisatoshi.
    text: bech32.encode(`lnbc${amountMsats * 10}p`, words, false),
    paymentHash: paymentHash.toString('hex'),
    preimage: preimage.toString('hex'),
    amountMsats,
  };
}

const field = (type: number, words: readonly number[]): number[] => [type, ...toWords(words.length, 2), ...words];

const toWords = (value: number, length: number): number[] =>
  Array.from({ length }, (_, at) => Math.floor(value / 32 ** (length - 1 - at)) % 32);

/** The payment address for a member's profile (LUD-06). */
export const lnurlOf = (name: string, serviceUrl: string): string =>
  writeBech32('lnurl', utf8ToBytes(`${serviceUrl}/pay/${name}`));
