import { sleep } from '#src/core/clock.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { type WalletClient, WalletRefusal } from '../connections/wallet-client.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import { lookUpInvoice } from './look-up-invoice.ts';
import { type InvoiceWallet, type PaymentAnswer, UNKNOWN } from './types.ts';

/** In all, and for the wallet's answer alone: some seconds are left to ask what has become of it. */
const PAY_TIMEOUT_MS = 90_000;
const PAY_ANSWER_TIMEOUT_MS = 60_000;
/** What a service says when it doesn't know itself what went wrong. */
const UNSURE_CODES = ['INTERNAL', 'OTHER'];

/** A wallet that is reached over relays. `connect`: each payment has a connection of its own. */
export const serviceWallet = (id: string, connect: () => WalletClient): InvoiceWallet => ({
  id,
  pay: (invoice, letGo) => withClient(connect, (client) => payThrough(client, invoice, letGo)),
  look: (invoice) => withClient(connect, (client) => lookUpInvoice(client, invoice)),
});

async function withClient(
  connect: () => WalletClient,
  ask: (client: WalletClient) => Promise<PaymentAnswer>,
): Promise<PaymentAnswer> {
  const client = connect();
  try {
    return await Promise.race([ask(client), sleep(PAY_TIMEOUT_MS).then(() => UNKNOWN)]);
  } catch {
    return UNKNOWN; // Whatever it was, the request may have left.
  } finally {
    client.close();
  }
}

async function payThrough(client: WalletClient, invoice: string, letGo: () => Promise<void>): Promise<PaymentAnswer> {
  let hasLeft = false;
  const leave = async () => {
    await letGo();
    hasLeft = true;
  };
  try {
    const { preimage } = await client.request('pay_invoice', { invoice }, PAY_ANSWER_TIMEOUT_MS, leave);
    if (isPreimageOf(preimage, parseBolt11(invoice).paymentHash)) return { status: 'paid', preimage };
    const found = await lookUpInvoice(client, invoice);
    if (found.status === 'paid') return found;
    // With no proof its word is enough. A wrong proof, or a lookup that says otherwise, makes it doubtful.
    return preimage || found.status === 'not-paid' ? UNKNOWN : { status: 'paid' };
  } catch (error) {
    const refusal = error instanceof WalletRefusal ? error : undefined;
    if (!hasLeft || refusal?.code === 'NOT_SENT') return { status: 'not-paid', reason: reasonOf(error) };
    const found = await lookUpInvoice(client, invoice, undefined, refusal !== undefined);
    const isCertain = refusal && !UNSURE_CODES.includes(refusal.code);
    if (found.status === 'paid') return found;
    if (found.status === 'unknown' && (found.isUnderWay || !isCertain)) return found;
    return { status: 'not-paid', reason: refusal?.message ?? '' };
  }
}
