/** What is known of a payment. Only a wallet's own word can end one as not paid; silence and lost connections can't. */
export type PaymentAnswer =
  | { readonly status: 'paid'; readonly preimage?: string | undefined }
  | { readonly status: 'not-paid'; readonly reason: string }
  /** `isUnderWay`: the wallet says that it is still trying. */
  | { readonly status: 'unknown'; readonly isUnderWay?: boolean };

/** What can pay a Lightning invoice. Neither function fails. */
export interface InvoiceWallet {
  /** By which it is found again after the page was closed. */
  readonly id: string;
  pay(invoice: string): Promise<PaymentAnswer>;
  /** Asks what has become of a payment, for about as long as somebody would wait. */
  look(invoice: string): Promise<PaymentAnswer>;
}

export const UNKNOWN: PaymentAnswer = { status: 'unknown' };
