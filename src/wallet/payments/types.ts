/** The three outcomes that users see; see `judgePayment`. */
export type PaymentAnswer =
  /** `isMined`: the transaction is in a block, so it can't get lost any more. */
  | { readonly status: 'paid'; readonly preimage?: string | undefined; readonly isMined?: boolean | undefined }
  | { readonly status: 'not-paid'; readonly reason: string }
  /** `isTraced`: whether anyone knows the payment. Undefined while those who could tell don't answer. */
  | { readonly status: 'unknown'; readonly isTraced?: boolean | undefined };

/** What a wallet, an explorer or the user has said about a payment, or what their silence means. */
export type Finding =
  /** There is proof: the preimage of an invoice, or an explorer that shows the transaction. */
  | { readonly says: 'proven'; readonly preimage?: string; readonly isMined?: boolean }
  /** A wallet says that it has paid. */
  | { readonly says: 'paid' }
  /** The payment was requested and is still being attempted. */
  | { readonly says: 'under way' }
  /** Nobody received the request, or all who did have refused it or report a failure. */
  | { readonly says: 'refused'; readonly reason: string }
  /** A block contains another transaction that spends one of its coins. */
  | { readonly says: 'impossible'; readonly reason: string }
  /** They can't tell, or don't know the payment. Many wallets know only invoices that they have issued. */
  | { readonly says: 'no trace' }
  /** No answer, or a meaningless one. The next attempt may tell more. */
  | { readonly says: 'nothing' };

/** A wallet that pays Lightning invoices. Neither function rejects. */
export interface InvoiceWallet {
  /** Identifies the wallet after a reload of the page. */
  readonly id: string;
  /** Calls `letGo` right before sending the request, and doesn't send it if `letGo` rejects. */
  pay(invoice: string, letGo: () => Promise<void>): Promise<readonly Finding[]>;
  /** Asks what became of a payment, for about as long as a user would wait. */
  check(invoice: string): Promise<readonly Finding[]>;
}
