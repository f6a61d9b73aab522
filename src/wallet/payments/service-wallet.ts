import { sleep } from '#src/core/clock.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { type WalletClient, WalletRefusal } from '../connections/wallet-client.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import { ALREADY_PAID } from './browser-wallet.ts';
import { lookUpInvoice } from './look-up-invoice.ts';
import type { Finding, InvoiceWallet } from './types.ts';

/**
 * Timeouts for the whole payment and for the wallet's answer. The difference is used to ask what became of the payment.
 */
const PAY_TIMEOUT_MS = 90_000;
const PAY_ANSWER_TIMEOUT_MS = 60_000;
/** NIP-47 error codes that mean that nothing was paid. After other codes, the service itself may not know. */
const REFUSALS = [
  'BAD_REQUEST',
  'INSUFFICIENT_BALANCE',
  'NOT_IMPLEMENTED',
  'PAYMENT_FAILED',
  'QUOTA_EXCEEDED',
  'RATE_LIMITED',
  'RESTRICTED',
  'UNAUTHORIZED',
  'UNSUPPORTED_ENCRYPTION',
];
const NOTHING: readonly Finding[] = [{ says: 'nothing' }];

/** A wallet that is reached over relays. `connect` is called for each request. */
export const serviceWallet = (id: string, connect: () => WalletClient): InvoiceWallet => ({
  id,
  pay: (invoice, letGo) => withClient(connect, (client) => payThrough(client, invoice, letGo)),
  check: (invoice) => withClient(connect, async (client) => [await lookUpInvoice(client, invoice)]),
});

async function withClient(
  connect: () => WalletClient,
  ask: (client: WalletClient) => Promise<readonly Finding[]>,
): Promise<readonly Finding[]> {
  const client = connect();
  try {
    return await Promise.race([ask(client), sleep(PAY_TIMEOUT_MS).then(() => NOTHING)]);
  } catch {
    return NOTHING; // Whatever the error was, the request may have been sent.
  } finally {
    client.close();
  }
}

async function payThrough(
  client: WalletClient,
  invoice: string,
  letGo: () => Promise<void>,
): Promise<readonly Finding[]> {
  let hasLeft = false;
  const leave = async () => {
    await letGo();
    hasLeft = true;
  };
  const answer = await client.request('pay_invoice', { invoice }, PAY_ANSWER_TIMEOUT_MS, leave).then(
    (result) => readAnswer(result, parseBolt11(invoice).paymentHash),
    (error: unknown): Finding => {
      const code = error instanceof WalletRefusal ? error.code : '';
      if (code === 'NOT_SENT') hasLeft = false;
      if (code && ALREADY_PAID.test(reasonOf(error))) return { says: 'paid' };
      const isRefusal = !hasLeft || REFUSALS.includes(code);
      return isRefusal ? { says: 'refused', reason: reasonOf(error) } : { says: 'nothing' };
    },
  );
  if (!hasLeft || answer.says === 'proven') return [answer];
  const found = await lookUpInvoice(client, invoice);
  return answer.says === 'nothing' ? [found] : [answer, found];
}

/** The wallet's word is enough without a proof, but not with a wrong one. */
function readAnswer({ preimage, state }: Readonly<Record<string, unknown>>, paymentHash: string | undefined): Finding {
  if (isPreimageOf(preimage, paymentHash)) return { says: 'proven', preimage };
  if (state !== undefined && state !== 'settled') return { says: 'under way' };
  return { says: preimage ? 'nothing' : 'paid' };
}
