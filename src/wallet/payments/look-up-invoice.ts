import { sleep } from '#src/core/clock.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import { type WalletClient, WalletRefusal } from '../connections/wallet-client.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import type { Finding } from './types.ts';

const ATTEMPTS = 5;
const FIRST_DELAY_MS = 500;
const DELAY_MS = 1_500;

const UNSUPPORTED_CODES = ['NOT_IMPLEMENTED', 'RESTRICTED', 'UNAUTHORIZED'];
const UNSUPPORTED = /not supported|unsupported|not_implemented/i;

/**
 * Asks the wallet what became of an invoice that it was asked to pay, until the answer is final or it has no record.
 */
export async function lookUpInvoice(client: Pick<WalletClient, 'request'>, invoice: string): Promise<Finding> {
  const { paymentHash } = parseBolt11(invoice);
  const questions = [...(paymentHash ? [{ payment_hash: paymentHash }] : []), { invoice }];
  let latest: Finding = { says: 'nothing' };
  for (let attempt = 0; attempt < ATTEMPTS; attempt++) {
    await sleep(attempt === 0 ? FIRST_DELAY_MS : DELAY_MS);
    let strangers = 0;
    for (const question of questions) {
      try {
        const found = readRecord(await client.request('lookup_invoice', question), paymentHash);
        if (found.says === 'proven' || found.says === 'refused') return found;
        // The proof may still arrive.
        if (latest.says !== 'paid') latest = found;
      } catch (error) {
        if (!(error instanceof WalletRefusal)) continue; // The next request may succeed.
        const isUnable = UNSUPPORTED_CODES.includes(error.code) || UNSUPPORTED.test(error.message);
        if (isUnable) return latest.says === 'nothing' ? { says: 'no trace' } : latest;
        if (error.code === 'NOT_FOUND') strangers++;
      }
    }
    if (strangers === questions.length) return { says: 'no trace' };
  }
  return latest;
}

/** Reads a wallet service's record of a payment (NIP-47). */
function readRecord(
  { preimage, settled_at: settledAt, state }: Readonly<Record<string, unknown>>,
  paymentHash: string | undefined,
): Finding {
  if (state === 'failed') return { says: 'refused', reason: '' };
  // Another wallet may have paid an expired invoice, or this one at the last moment.
  if (state === 'expired') return { says: 'no trace' };
  // Older services send no state, only the time. A preimage doesn't mean that it is paid: the issuer of an invoice
  // knows it from the start.
  if (state !== 'settled' && (state !== undefined || !settledAt)) return { says: 'under way' };
  return isPreimageOf(preimage, paymentHash) ? { says: 'proven', preimage } : { says: 'paid' };
}
