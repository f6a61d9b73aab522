import type { TellOfPayment } from '#src/wallet/payments/settle-payment.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';

/** Returns the function that reports a zap to a conversation with private zaps; `undefined` if zaps are public. */
export const tellConversation = ({ sendOnchainZap, sendZap }: TimelineTransport): TellOfPayment | undefined =>
  sendZap &&
  (async (message, payment) => ('txid' in payment ? sendOnchainZap?.(message, payment) : sendZap(message, payment)));
