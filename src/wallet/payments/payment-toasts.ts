/*
 * Turns the outcome of a payment into one toast, with the amount in the title and a reason or
 * advice below it where there is one. The status picks the branch, and for an unknown outcome the
 * rail picks the wording too. Nothing is stored or returned, so callers decide whether an outcome
 * is worth showing: `watchPayments` drops unknown ones before it gets here.
 */
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { formatSats, type Sats } from '../amounts.ts';
import type { PaymentNote } from './payment-notes.ts';

const TEXTS = messageDescriptorMap({
  sent: { id: 'zapDialogImpl.sentTitle', defaultMessage: 'Sent {amount}' },
  unproven: {
    id: 'zapDialogImpl.unprovenDescription',
    defaultMessage:
      "The payment went through, but the wallet hasn't provided the proof a private zap tally needs. We'll keep checking for a couple of minutes and count the zap if it turns up. Alby Hub, Coinos and lnbits provide it reliably.",
  },
  notPaid: { id: 'payments.notPaid', defaultMessage: '{amount} not sent' },
  nothingLeft: { id: 'payments.nothingLeft', defaultMessage: 'Nothing has left your wallet.' },
  unknown: { id: 'payments.unknown', defaultMessage: "Your wallet hasn't said yet whether it sent {amount}" },
  unknownOnChain: {
    id: 'payments.unknownOnChain',
    defaultMessage: 'No explorer has said yet that it has your {amount}',
  },
  unknownOnChainHint: {
    id: 'payments.unknownOnChainHint',
    defaultMessage: "OSTREL sends the same payment until one does. Don't pay again before you know.",
  },
  unknownHint: {
    id: 'payments.unknownHint',
    defaultMessage: "OSTREL keeps asking it. Don't pay again before you know.",
  },
  untracedHint: {
    id: 'payments.untracedHint',
    defaultMessage: "It can't tell OSTREL. Look into your wallet before you pay again.",
  },
});

/**
 * A `PaymentAnswer` can be passed as it is. It has no `unproven` status, so a caller that wants
 * that text must set it itself.
 */
export type ShownOutcome =
  | { readonly status: 'paid' | 'unproven' }
  | { readonly status: 'unknown'; readonly isTraced?: boolean | undefined }
  | { readonly status: 'not-paid'; readonly reason?: string | undefined };

/** Shows one of three results: paid, not paid, or not known yet. */
export function toastOutcome(sats: Sats, outcome: ShownOutcome, rail: PaymentNote['rail'] = 'lightning'): void {
  const amount = formatSats(sats);
  if (outcome.status === 'not-paid') {
    // An empty reason, like the one in `NOT_ASKED`, must also give way to the default text. With
    // `??` it would be shown as a blank description.
    const description = outcome.reason || translate(TEXTS.nothingLeft);
    toast({ title: translate(TEXTS.notPaid, { amount }), description, variant: 'destructive' });
  } else if (outcome.status === 'unknown') {
    // Compared with false because undefined means something else: those who could tell haven't
    // answered yet, so asking goes on.
    const ofWallet = [TEXTS.unknown, outcome.isTraced === false ? TEXTS.untracedHint : TEXTS.unknownHint] as const;
    // On chain, `isTraced` has no effect on the text.
    const [title, hint] = rail === 'onchain' ? [TEXTS.unknownOnChain, TEXTS.unknownOnChainHint] : ofWallet;
    toast({ title: translate(title, { amount }), description: translate(hint) });
  } else {
    // An unproven payment did go through, so it shares the title and the success variant with a
    // paid one.
    const description = outcome.status === 'unproven' ? translate(TEXTS.unproven) : undefined;
    toast({ title: translate(TEXTS.sent, { amount }), description, variant: 'success' });
  }
}
