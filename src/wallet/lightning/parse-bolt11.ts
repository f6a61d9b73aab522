import { bytesToHex } from '@noble/hashes/utils.js';
import { BECH32, readBech32, wordsToBytes } from '#src/core/nostr/bech32.ts';
import type { Msats } from '../amounts.ts';

export interface Bolt11Invoice {
  /** Undefined if the payer chooses the amount. */
  readonly amountMsats?: Msats;
  readonly paymentHash?: string;
  /** No payment starts after this time, but one that is under way may still arrive. */
  readonly expiresSecs?: number;
}

/** Picobitcoins (tenths of a millisatoshi), by the letter after the amount. */
const UNIT_PICOS: Readonly<Record<string, number>> = { '': 1e12, m: 1e9, u: 1e6, n: 1e3, p: 1 };

// The data consists of 5-bit words: a timestamp, then fields (type, length in two words, value), then the signature.
const TIME_WORDS = 7;
const SIGNATURE_WORDS = 104;
const PAYMENT_HASH_TYPE = 1;
const EXPIRY_TYPE = 6;
const DEFAULT_EXPIRY_SECS = 3_600;
const PAYMENT_HASH_WORDS = 52;
const NO_WORDS = new Uint8Array();

/** What is needed to check a payment. Empty if the text isn't a Lightning invoice (BOLT 11). */
export function parseBolt11(text: string): Bolt11Invoice {
  const { prefix = '', words = NO_WORDS } = readBech32(text.trim(), BECH32, Infinity) ?? {};
  const [isInvoice, digits, unit = ''] = /^ln(?:bcrt|bc|tbs|tb|sb)(?:(\d+)([munp]?))?$/.exec(prefix) ?? [];
  if (!isInvoice) return {};
  const amountMsats = (Number(digits) * (UNIT_PICOS[unit] ?? 0)) / 10;
  const fields = readFields(words.slice(TIME_WORDS, -SIGNATURE_WORDS));
  const hash = fields.find(({ type, value }) => type === PAYMENT_HASH_TYPE && value.length === PAYMENT_HASH_WORDS);
  const hashBytes = hash && wordsToBytes(hash.value);
  const expiry = fields.find(({ type }) => type === EXPIRY_TYPE);
  return {
    ...(amountMsats > 0 && Number.isSafeInteger(amountMsats) && { amountMsats: amountMsats as Msats }),
    ...(hashBytes && { paymentHash: bytesToHex(hashBytes) }),
    expiresSecs: numberOf(words.slice(0, TIME_WORDS)) + (expiry ? numberOf(expiry.value) : DEFAULT_EXPIRY_SECS),
  };
}

interface Field {
  readonly type: number;
  readonly value: Uint8Array;
}

function readFields(words: Uint8Array): Field[] {
  const fields: Field[] = [];
  for (let at = 0; at < words.length;) {
    const [type = 0, high = 0, low = 0] = words.subarray(at, at + 3);
    const end = at + 3 + high * 32 + low;
    fields.push({ type, value: words.slice(at + 3, end) });
    at = end;
  }
  return fields;
}

const numberOf = (words: Uint8Array): number => words.reduce((number, word) => number * 32 + word, 0);
