import type { SendProof } from '#src/wallet/payments/settle-payment.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';

/** Returns the function that reports a zap to a conversation with private zaps; `undefined` if zaps are public. */
export const proofSenderOf = ({ sendOnchainZap, sendZap }: TimelineTransport): SendProof | undefined =>
  sendZap &&
  (async (message, payment) => ('txid' in payment ? sendOnchainZap?.(message, payment) : sendZap(message, payment)));
