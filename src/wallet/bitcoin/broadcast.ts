// Sends signed transactions, and finds out what has become of them. The same one can be sent as often as anybody likes:
// the network takes it once.
import { deviceMs } from '#src/core/clock.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { PaymentNote } from '../payments/payment-notes.ts';
import { type PaymentAnswer, UNKNOWN } from '../payments/types.ts';
import { esploraFetch, findSpender, findTransaction } from './explorer.ts';

const REFUSED = messageDescriptor({
  id: 'bitcoin.broadcastRefused',
  defaultMessage: 'No explorer took the transaction: {reason}',
});
const SPENT_ELSEWHERE = messageDescriptor({
  id: 'bitcoin.spentElsewhere',
  defaultMessage: 'Its coins went into another payment.',
});

/** So much later nobody passes on any more what they have kept to themselves. */
const QUEUE_MS = 3_600_000;

const KNOWN_ALREADY = /already (in|known|have)|already-(in|known|have)/i;

type SentPayment = Pick<PaymentNote, 'coins' | 'doubtMs' | 'id' | 'transaction'>;

/**
 * Money counts as not sent only when every explorer has refused the transaction and none knows it. Where one had it before
 * and didn't answer (`doubtMs`), it may still pass it on.
 */
export async function broadcastPayment(apis: readonly string[], payment: SentPayment): Promise<PaymentAnswer> {
  const { coins = [], doubtMs = 0, id, transaction = '' } = payment;
  const { isSilent, refusal } = await offer(apis, id, transaction);
  if (refusal === undefined) return { status: 'paid' };
  try {
    const found = await findTransaction(apis, id);
    if (found) return { status: 'paid', isMined: found.isConfirmed };
  } catch {
    return { ...UNKNOWN, isUnderWay: isSilent };
  }
  if (await isSpentElsewhere(apis, coins, id)) return { status: 'not-paid', reason: translate(SPENT_ELSEWHERE) };
  if (isSilent || deviceMs() - doubtMs < QUEUE_MS) return { ...UNKNOWN, isUnderWay: isSilent };
  return { status: 'not-paid', reason: translate(REFUSED, { reason: refusal }) };
}

/**
 * For a payment that was sent. Explorers that don't know it get it again, until a block has it. `change` changes its
 * note, which says whether one of them may have it: the page can be closed before it answers.
 */
export async function followPayment(
  apis: readonly string[],
  payment: SentPayment,
  change: (change: Partial<PaymentNote>) => Promise<void>,
): Promise<PaymentAnswer> {
  const found = await findTransaction(apis, payment.id).catch(() => undefined);
  if (found) return { status: 'paid', isMined: found.isConfirmed };
  try {
    await change({ doubtMs: deviceMs() });
  } catch {
    return UNKNOWN;
  }
  const answer = await broadcastPayment(apis, payment);
  if (answer.status === 'unknown' && !answer.isUnderWay) await change({ doubtMs: payment.doubtMs }).catch(() => {});
  return answer;
}

interface Reception {
  /** One of them didn't answer, and may have it. */
  readonly isSilent: boolean;
  /** Missing when somebody has taken it. */
  readonly refusal?: string;
}

async function offer(apis: readonly string[], id: string, transaction: string): Promise<Reception> {
  let isSilent = apis.length === 0;
  let refusal = '';
  for (const api of apis) {
    try {
      const response = await esploraFetch([api], '/tx', { method: 'POST', body: transaction });
      const words = await response.text();
      // An address that is no explorer's can answer everything with a page.
      if (response.ok ? words.includes(id) : KNOWN_ALREADY.test(words)) return { isSilent: false };
      if (response.ok) isSilent = true;
      else refusal ||= words || `HTTP ${response.status}`;
    } catch {
      isSilent = true;
    }
  }
  return { isSilent, refusal };
}

/** Then it can never go through. */
async function isSpentElsewhere(apis: readonly string[], coins: readonly string[], id: string): Promise<boolean> {
  const spenders = await Promise.all(
    coins.map((coin) => {
      const [txid = '', vout] = coin.split(':');
      return findSpender(apis, { txid, vout: Number(vout) });
    }),
  );
  return spenders.some((spender) => spender !== undefined && spender !== id);
}
