/** The three words that people read, see `judgePayment`. */
export type PaymentAnswer =
  /** `isMined`: a block has the transaction, so it can't get lost any more. */
  | { readonly status: 'paid'; readonly preimage?: string | undefined; readonly isMined?: boolean | undefined }
  | { readonly status: 'not-paid'; readonly reason: string }
  /** `isTraced`: whether anybody knows of the payment; missing while those who could tell are silent. */
  | { readonly status: 'unknown'; readonly isTraced?: boolean | undefined };

/** What a wallet, an explorer or the person has said about a payment, or what their silence means. */
export type Finding =
  /** There is proof: the preimage of an invoice, or an explorer that shows the transaction. */
  | { readonly says: 'proven'; readonly preimage?: string; readonly isMined?: boolean }
  /** A wallet says that it has paid. */
  | { readonly says: 'paid' }
  /** Whoever was asked to pay is still trying. */
  | { readonly says: 'under way' }
  /** Nobody got the request, or all who did have refused it or call it failed. */
  | { readonly says: 'refused'; readonly reason: string }
  /** A block has spent one of its coins in another transaction. */
  | { readonly says: 'impossible'; readonly reason: string }
  /** They can't tell, or don't know the payment. Many wallets know only invoices that they have issued. */
  | { readonly says: 'no trace' }
  /** No answer, or none that means anything. They may tell the next time. */
  | { readonly says: 'nothing' };

/** What can pay a Lightning invoice. Neither function fails. */
export interface InvoiceWallet {
  /** By which it is found again after the page was closed. */
  readonly id: string;
  /** `letGo` comes right before the request leaves the device. When it fails, nothing may leave. */
  pay(invoice: string, letGo: () => Promise<void>): Promise<readonly Finding[]>;
  /** Asks what has become of a payment, for about as long as somebody would wait. */
  look(invoice: string): Promise<readonly Finding[]>;
}
