// Sends signed transactions and finds out what became of them. Sending one again does no harm: the network accepts it
// only once.
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { PaymentNote } from '../payments/payment-notes.ts';
import type { Finding } from '../payments/types.ts';
import { esploraFetch, findSpender, findTransaction } from './explorer.ts';

const REFUSED = messageDescriptor({
  id: 'bitcoin.broadcastRefused',
  defaultMessage: 'No explorer took the transaction: {reason}',
});
const SPENT_ELSEWHERE = messageDescriptor({
  id: 'bitcoin.spentElsewhere',
  defaultMessage: 'Its coins went into another payment.',
});

const KNOWN_ALREADY = /already (in|known|have)|already-(in|known|have)/i;

type SentPayment = Pick<PaymentNote, 'coins' | 'id' | 'transaction'>;

/** Sends a payment. It counts as refused only if every explorer has refused it and doesn't know it. */
export async function broadcastPayment(apis: readonly string[], payment: SentPayment): Promise<readonly Finding[]> {
  const refusals: string[] = [];
  for (const api of apis) {
    const answer = await offer(api, payment);
    if (answer === 'taken') return [{ says: 'proven' }];
    if (answer !== 'silent') refusals.push(answer.refusal);
  }
  const { denials, finding } = await findPayment(apis, payment);
  const isRefused = apis.length > 0 && refusals.length === apis.length && denials === apis.length;
  const reason = translate(REFUSED, { reason: refusals[0] ?? '' });
  return isRefused ? [finding, { says: 'refused', reason }] : [finding];
}

/**
 * Finds out what became of a sent payment. Sends it again to explorers that don't know it, unless another payment has
 * replaced it.
 */
export async function followPayment(
  apis: readonly string[],
  payment: SentPayment,
  isReplaced = false,
): Promise<readonly Finding[]> {
  const { finding } = await findPayment(apis, payment);
  const isFinal = finding.says === 'proven' || finding.says === 'impossible';
  return isFinal || isReplaced ? [finding] : broadcastPayment(apis, payment);
}

async function offer(
  api: string,
  { id, transaction = '' }: SentPayment,
): Promise<'taken' | 'silent' | { readonly refusal: string }> {
  try {
    const response = await esploraFetch([api], '/tx', { method: 'POST', body: transaction });
    const words = await response.text();
    // A server that isn't an explorer may answer every request with a web page.
    if (response.ok) return words.includes(id) ? 'taken' : 'silent';
    return KNOWN_ALREADY.test(words) ? 'taken' : { refusal: words || `HTTP ${response.status}` };
  } catch {
    return 'silent';
  }
}

interface PaymentSearch {
  readonly finding: Finding;
  readonly denials: number;
}

/** Explorers that don't answer are ignored as long as another one does. */
async function findPayment(apis: readonly string[], payment: SentPayment): Promise<PaymentSearch> {
  const { denials, found } = await findTransaction(apis, payment.id);
  if (found) return { denials, finding: { says: 'proven', isMined: found.isConfirmed } };
  if (await isSpentElsewhere(apis, payment))
    return { denials, finding: { says: 'impossible', reason: translate(SPENT_ELSEWHERE) } };
  return { denials, finding: { says: denials > 0 ? 'no trace' : 'nothing' } };
}

/** Whether another transaction has spent its coins, so that it can never go through. */
async function isSpentElsewhere(apis: readonly string[], { coins = [], id }: SentPayment): Promise<boolean> {
  const parts = coins.map((coin) => coin.split(':'));
  const txids = [id, ...parts.map(([txid]) => txid)];
  const spenders = await Promise.all(parts.map(([txid = '', vout]) => findSpender(apis, { txid, vout: Number(vout) })));
  return spenders.some((spender) => spender !== undefined && !txids.includes(spender));
}
