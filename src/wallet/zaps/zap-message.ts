// Thanks the author of a message with a Lightning payment (NIP-57). In encrypted channels, the payer provides the
// proof.
import { deviceMs, nowSeconds } from '#src/core/clock.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { ZAP_REQUEST_KIND } from '#src/core/nostr/kinds.ts';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { coveringSats, formatNumber, type Msats, type Sats, toMsats, wholeSats } from '../amounts.ts';
import { fetchZapInvoice, type LightningSource, type LnurlPayParams, resolveLnurlPay } from '../lightning/lnurl.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import {
  isUndecided,
  type PaidMessage,
  type PaymentNote,
  type PaymentNotes,
  zapPurpose,
} from '../payments/payment-notes.ts';
import { deliverProof, payInvoice, type SendProof } from '../payments/settle-payment.ts';
import type { InvoiceWallet, PaymentAnswer } from '../payments/types.ts';

const TEXTS = messageDescriptorMap({
  enterAmount: { id: 'useZap.enterAmount', defaultMessage: 'Enter an amount in sats.' },
  outOfRange: {
    id: 'useZap.amountOutOfRange',
    defaultMessage: 'Amount must be between {min} and {max} sats for this recipient.',
  },
  noZapSupport: {
    id: 'useZap.noZapSupport',
    defaultMessage: "Recipient's wallet service doesn't support zaps.",
  },
  mismatched: {
    id: 'useZap.mismatchedInvoice',
    defaultMessage: 'The wallet service returned a mismatched invoice.',
  },
  notPaid: { id: 'walletProvider.paymentFailed', defaultMessage: 'Payment failed.' },
});

export const NEEDS_WALLET = messageDescriptor({
  id: 'useZap.privateNeedsWallet',
  defaultMessage: 'Private zaps need a connected wallet (Settings → Wallet).',
});

export interface ZapOrder {
  readonly message: PaidMessage;
  readonly sats: Sats;
  readonly comment: string;
  /** Where the author is paid. */
  readonly source: LightningSource;
}

export interface ZapMeans {
  readonly notes: PaymentNotes;
  readonly wallet: InvoiceWallet | undefined;
  /** Given for private zaps, which only the conversation learns about. */
  readonly sendProof?: SendProof | undefined;
  readonly signer: Signer;
  /** Where the recipient's service publishes the receipt of a public zap. */
  readonly relays: readonly string[];
  /** Called when the invoice has arrived and is about to be paid. */
  readonly onPaying?: () => void;
  readonly request?: typeof fetch;
}

/** `unproven`: paid, but the wallet hasn't provided the proof yet by which others count it. */
export type ZapOutcome =
  | { readonly status: 'paid' | 'unproven' }
  | (Extract<PaymentAnswer, { readonly status: 'unknown' }> & { readonly noteId: string })
  /** There is no wallet, so the user pays the invoice elsewhere. */
  | { readonly status: 'manual'; readonly invoice: string };

const LNURL = /^lnurl1/i;

/** A payment target contains either a Lightning address or an LNURL. */
export const sourceOfTarget = (authority: string): LightningSource =>
  LNURL.test(authority.trim()) ? { lud06: authority.trim() } : { lud16: authority.trim() };

/** Rejects only if nothing was paid, with a translated message. */
export async function zapMessage(order: ZapOrder, means: ZapMeans): Promise<ZapOutcome> {
  const { comment, message, sats, source } = order;
  const { request, signer, relays, sendProof, wallet } = means;
  const askedMs = deviceMs();
  if (!(sats >= 1)) throw new Error(translate(TEXTS.enterAmount));
  if (sendProof && !wallet) throw new Error(translate(NEEDS_WALLET));
  const params = await resolveLnurlPay(source, request);
  const amountMsats = toMsats(sats);
  requireInRange(amountMsats, params);
  const words = comment.trim();
  let asked: { comment?: string; zapRequest?: string } = {};
  if (!sendProof) {
    if (!params.receiptPubkey) throw new Error(translate(TEXTS.noZapSupport));
    const zapRequest = await signer.signEvent({
      kind: ZAP_REQUEST_KIND,
      content: words,
      created_at: nowSeconds(),
      tags: [
        ['p', message.pubkey],
        ['amount', String(amountMsats)],
        ['relays', ...relays],
        ['e', message.id],
        ['k', String(message.kind)],
      ],
    });
    asked = { comment: words, zapRequest: JSON.stringify(zapRequest) };
  }
  const invoice = await fetchZapInvoice(params, { amountMsats, ...asked }, request);
  if (parseBolt11(invoice).amountMsats !== amountMsats) throw new Error(translate(TEXTS.mismatched));
  if (!wallet) return { status: 'manual', invoice };
  return payZapInvoice(invoice, { ...order, askedMs, comment: words }, { ...means, wallet });
}

/**
 * Pays an invoice that was shown to the user, once a wallet is available. It may have been paid elsewhere, so no new
 * invoice is requested before it has expired.
 */
export async function payShownInvoice(invoice: string, order: ZapOrder, means: ZapMeans): Promise<ZapOutcome> {
  const { wallet } = means;
  if (!wallet) return { status: 'manual', invoice };
  const { expiresSecs = Infinity } = parseBolt11(invoice);
  return nowSeconds() < expiresSecs ? payZapInvoice(invoice, order, { ...means, wallet }) : zapMessage(order, means);
}

/** Pays an invoice that `zapMessage` has requested. */
export async function payZapInvoice(
  invoice: string,
  { askedMs, comment, message, sats }: Omit<ZapOrder, 'source'> & Pick<PaymentNote, 'askedMs'>,
  {
    notes,
    onPaying,
    sendProof,
    wallet,
  }: Pick<ZapMeans, 'notes' | 'onPaying' | 'sendProof'> & { readonly wallet: InvoiceWallet },
): Promise<ZapOutcome> {
  const { paymentHash: id } = parseBolt11(invoice);
  if (!id) throw new Error(translate(TEXTS.mismatched));
  onPaying?.();
  const note: PaymentNote & { readonly invoice: string } = {
    id,
    rail: 'lightning',
    purpose: zapPurpose(message.id),
    state: 'under-way',
    sats,
    begunMs: deviceMs(),
    askedMs,
    comment,
    invoice,
    wallet: wallet.id,
    ...(sendProof && { message }),
  };
  const answer = await payInvoice(notes, wallet, note);
  if ('purpose' in answer) return isUndecided(answer) ? { status: 'unknown', noteId: answer.id } : { status: 'paid' };
  if (answer.status === 'not-paid') throw new Error(answer.reason || translate(TEXTS.notPaid));
  if (answer.status === 'unknown') return { ...answer, noteId: id };
  if (!sendProof) return { status: 'paid' };
  if (!answer.preimage) return { status: 'unproven' };
  // The money has arrived. If telling the conversation fails, that is repeated the next time it is open.
  await deliverProof(notes, id, sendProof).catch(() => {});
  return { status: 'paid' };
}

function requireInRange(amountMsats: Msats, { maxSendable, minSendable }: LnurlPayParams): void {
  if (amountMsats >= minSendable && amountMsats <= maxSendable) return;
  const [min, max] = [coveringSats(minSendable), wholeSats(maxSendable)].map(formatNumber);
  throw new Error(translate(TEXTS.outOfRange, { min, max }));
}
