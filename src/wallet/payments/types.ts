/** What is known of a payment. Only a wallet's own word can end one as not paid; silence and lost connections can't. */
export type PaymentAnswer =
  /** `isMined`: a block has the transaction, so it can't get lost any more. */
  | { readonly status: 'paid'; readonly preimage?: string | undefined; readonly isMined?: boolean }
  | { readonly status: 'not-paid'; readonly reason: string }
  /** `isUnderWay`: whoever was asked to pay may still be trying. */
  | { readonly status: 'unknown'; readonly isUnderWay?: boolean };

/** What can pay a Lightning invoice. Neither function fails. */
export interface InvoiceWallet {
  /** By which it is found again after the page was closed. */
  readonly id: string;
  /** `letGo` comes right before the request leaves the device. When it fails, nothing may leave. */
  pay(invoice: string, letGo: () => Promise<void>): Promise<PaymentAnswer>;
  /** Asks what has become of a payment, for about as long as somebody would wait. */
  look(invoice: string): Promise<PaymentAnswer>;
}

export const UNKNOWN = { status: 'unknown' } as const satisfies PaymentAnswer;
