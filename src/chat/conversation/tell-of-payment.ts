import type { TellOfPayment } from '#src/wallet/payments/settle-payment.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';

/** How a conversation that keeps its zaps to itself hears of one; missing where they are public. */
export const tellConversation = ({ sendOnchainZap, sendZap }: TimelineTransport): TellOfPayment | undefined =>
  sendZap &&
  (async (message, payment) => ('txid' in payment ? sendOnchainZap?.(message, payment) : sendZap(message, payment)));
