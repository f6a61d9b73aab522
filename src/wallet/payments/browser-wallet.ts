// The wallet that a browser extension provides to pages (WebLN).
import { reasonOf } from '#src/core/reason-of.ts';
import { isRecord } from '#src/core/shapes.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { isPreimageOf } from '../zaps/payment-proofs.ts';
import type { Finding, InvoiceWallet } from './types.ts';

export interface WebLn {
  enable(): Promise<unknown>;
  sendPayment(invoice: string): Promise<unknown>;
}

export const BROWSER_WALLET = 'webln';

/**
 * WebLN errors have no codes. These texts mean that the user or the wallet has refused. After any other error, the
 * wallet may have paid.
 */
const REFUSED = [
  /\buser (?:has )?(?:rejected|cancell?ed|denied|declined|refused)\b/i,
  /\b(?:rejected|cancell?ed|denied|declined|refused) by (?:the )?user\b/i,
  /\bprompt was closed\b/i,
  /(?:insufficient|not enough)[_ ](?:\w+[_ ])?(?:balance|funds|liquidity)\b/i,
  /\bno[_ ]route\b(?! to host)/i,
  /\binvoice (?:is |has |already )*expired\b/i,
  /\bpayment (?:has )?failed\b/i,
];
/** The wallet lost its own connection, so the outcome is unknown, whatever else the error says. */
const LOST = /time[d -]*out|deadline|context|connect|network|socket|fetch|\bE(?:CONN|HOST|NET|NOTFOUND|PIPE|TIMED)/i;
export const ALREADY_PAID = /already (?:been )?paid/i;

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
      return [{ says: 'refused', reason: reasonOf(error) }];
    }
    try {
      const answer = await webln.sendPayment(invoice);
      const preimage = isRecord(answer) ? answer.preimage : undefined;
      const isProven = isPreimageOf(preimage, parseBolt11(invoice).paymentHash);
      return [isProven ? { says: 'proven', preimage } : { says: 'paid' }];
    } catch (error) {
      return [findingOf(reasonOf(error))];
    }
  },
  // WebLN can't tell what became of a payment.
  check: async () => [{ says: 'no trace' }],
});

function findingOf(reason: string): Finding {
  if (ALREADY_PAID.test(reason)) return { says: 'paid' };
  const isRefusal = REFUSED.some((words) => words.test(reason)) && !LOST.test(reason);
  return isRefusal ? { says: 'refused', reason } : { says: 'no trace' };
}
