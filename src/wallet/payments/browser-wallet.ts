// The wallet that a browser extension offers to pages (WebLN).
import { reasonOf } from '#src/core/reason-of.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import { type InvoiceWallet, UNKNOWN } from './types.ts';

export interface WebLn {
  enable(): Promise<unknown>;
  sendPayment(invoice: string): Promise<unknown>;
}

export const BROWSER_WALLET = 'webln';

/** Errors have no codes there. These words say that the wallet itself has not paid; with any other one it may have. */
const REFUSED =
  /reject|cancel|denied|declined|refused|insufficient|not enough|no[ _]route|invoice.{0,12}expired|payment (?:has )?failed|prompt was closed/i;
const PAID = /already (?:been )?paid/i;
const LOST = /time[d -]*out|connection|network|disconnect/i;

export const findWebLn = (): WebLn | undefined => {
  const { webln } = globalThis as { readonly webln?: Partial<WebLn> };
  return webln?.enable && webln.sendPayment ? (webln as WebLn) : undefined;
};

export const browserWallet = (webln: WebLn): InvoiceWallet => ({
  id: BROWSER_WALLET,
  async pay(invoice, letGo) {
    try {
      await webln.enable();
      await letGo();
    } catch (error) {
      return { status: 'not-paid', reason: reasonOf(error) };
    }
    try {
      const answer = await webln.sendPayment(invoice);
      const preimage = isRecord(answer) ? answer.preimage : undefined;
      return { status: 'paid', ...(isPreimageOf(preimage, parseBolt11(invoice).paymentHash) && { preimage }) };
    } catch (error) {
      const reason = reasonOf(error);
      if (PAID.test(reason)) return { status: 'paid' };
      return REFUSED.test(reason) && !LOST.test(reason) ? { status: 'not-paid', reason } : UNKNOWN;
    }
  },
  // Pages can't ask it about a payment.
  look: async () => UNKNOWN,
});
