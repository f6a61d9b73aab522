import { bytesToHex } from '@noble/hashes/utils.js';
import { BECH32, readBech32, wordsToBytes } from '#src/core/nostr/bech32.ts';

export interface Bolt11Invoice {
  /** Absent when the payer chooses the amount. */
  readonly amountMsats?: number;
  readonly paymentHash?: string;
}

/** Picobitcoins, tenths of a millisatoshi, by the letter behind the amount. */
const UNIT_PICOS: Readonly<Record<string, number>> = { '': 1e12, m: 1e9, u: 1e6, n: 1e3, p: 1 };

// The data are 5-bit words: a time, fields of a type, a length in two words and a value, and the signature.
const TIME_WORDS = 7;
const SIGNATURE_WORDS = 104;
const PAYMENT_HASH_TYPE = 1;
const PAYMENT_HASH_WORDS = 52;
const NO_WORDS = new Uint8Array();

/** The two things that a payment is checked by; neither for a text that is no Lightning invoice (BOLT 11). */
export function parseBolt11(text: string): Bolt11Invoice {
  const { prefix = '', words = NO_WORDS } = readBech32(text.trim(), BECH32, Infinity) ?? {};
  const [isInvoice, digits, unit = ''] = /^ln(?:bcrt|bc|tbs|tb|sb)(?:(\d+)([munp]?))?$/.exec(prefix) ?? [];
  if (!isInvoice) return {};
  const amountMsats = (Number(digits) * (UNIT_PICOS[unit] ?? 0)) / 10;
  return {
    ...(amountMsats > 0 && { amountMsats }),
    paymentHash: readPaymentHash(words.slice(TIME_WORDS, -SIGNATURE_WORDS)),
  };
}

function readPaymentHash(fields: Uint8Array): string | undefined {
  for (let at = 0; at < fields.length;) {
    const [type, high = 0, low = 0] = fields.slice(at, at + 3);
    const end = at + 3 + high * 32 + low;
    const value = fields.slice(at + 3, end);
    if (type === PAYMENT_HASH_TYPE && value.length === PAYMENT_HASH_WORDS) {
      const hash = wordsToBytes(value);
      return hash ? bytesToHex(hash) : undefined;
    }
    at = end;
  }
  return undefined;
}
