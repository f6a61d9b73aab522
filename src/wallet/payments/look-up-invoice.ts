import { nowSeconds, sleep } from '#src/core/clock.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import { type WalletClient, WalletRefusal } from '../connections/wallet-client.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { type PaymentAnswer, UNKNOWN } from './types.ts';

export interface LookupSchedule {
  readonly attempts: number;
  readonly firstDelayMs: number;
  readonly delayMs: number;
}

const SOON: LookupSchedule = { attempts: 5, firstDelayMs: 500, delayMs: 1_500 };

const UNSUPPORTED_CODES = ['NOT_IMPLEMENTED', 'RESTRICTED', 'UNAUTHORIZED'];
const UNSUPPORTED = /not supported|unsupported|not_implemented/i;
/** Clocks differ, and a payment can have begun in the invoice's last moment. */
const EXPIRY_MARGIN_SECS = 120;

/**
 * Asks the wallet what has become of an invoice that it was to pay. `isOver`: the wallet has answered the request to pay
 * it, so that what it has no record of is not still to come.
 */
export async function lookUpInvoice(
  client: Pick<WalletClient, 'request'>,
  invoice: string,
  { attempts, delayMs, firstDelayMs }: LookupSchedule = SOON,
  isOver = false,
): Promise<PaymentAnswer> {
  const { expiresSecs = Infinity, paymentHash } = parseBolt11(invoice);
  const questions = [...(paymentHash ? [{ payment_hash: paymentHash }] : []), { invoice }];
  let isSettled = false;
  let isUnderWay = false;
  for (let attempt = 0; attempt < attempts; attempt++) {
    await sleep(attempt === 0 ? firstDelayMs : delayMs);
    let strangers = 0;
    for (const question of questions) {
      try {
        const { preimage, settled_at: settledAt, state } = await client.request('lookup_invoice', question);
        if (state === 'failed' || state === 'expired') return { status: 'not-paid', reason: '' };
        // Older services name no state.
        if (state !== 'settled' && (state !== undefined || !settledAt)) {
          isUnderWay = true;
          continue;
        }
        if (isPreimageOf(preimage, paymentHash)) return { status: 'paid', preimage };
        isSettled = true;
      } catch (error) {
        if (!(error instanceof WalletRefusal)) continue; // The next one may be answered.
        if (UNSUPPORTED_CODES.includes(error.code) || UNSUPPORTED.test(error.message)) {
          return isSettled ? { status: 'paid' } : UNKNOWN;
        }
        if (error.code === 'NOT_FOUND') strangers++;
      }
    }
    const canStillBegin = !isOver && nowSeconds() < expiresSecs + EXPIRY_MARGIN_SECS;
    if (strangers === questions.length && !canStillBegin) return { status: 'not-paid', reason: '' };
  }
  return isSettled ? { status: 'paid' } : { status: 'unknown', isUnderWay };
}
