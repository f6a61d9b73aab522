import { useMutation } from '@tanstack/react-query';
import { type MouseEvent, useContext, useEffect, useState } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { wholeSats } from '../amounts.ts';
import { useWalletConnections } from '../connections/use-wallet.ts';
import { loadConnections } from '../connections/wallet-connections.ts';
import { payingWallet } from '../connections/wallets.ts';
import { parseBolt11 } from '../lightning/parse-bolt11.ts';
import { formatZapAmount } from '../zaps/format-zap-amount.ts';
import { invoicePurpose, isInvoiceOpen, paymentNotesOf } from './payment-notes.ts';
import { toastOutcome } from './payment-toasts.ts';
import { payInvoice } from './settle-payment.ts';
import type { PaymentAnswer } from './types.ts';
import { usePaymentNotes } from './use-payment-notes.ts';
import { askAboutPayment, offerInvoiceAgain } from './watch-payments.ts';

const TEXTS = messageDescriptorMap({
  hint: { id: 'chatContent.payWithWallet', defaultMessage: 'Pay with your connected wallet' },
  pay: { id: 'chatContent.pay', defaultMessage: 'Pay' },
  confirm: { id: 'chatContent.confirmPay', defaultMessage: 'Confirm {amount} sats?' },
  paying: { id: 'chatContent.paying', defaultMessage: 'Paying…' },
  paid: { id: 'chatContent.paid', defaultMessage: 'Paid ✓' },
  unknown: { id: 'chatContent.checkPayment', defaultMessage: 'Not known yet. Check again' },
  again: { id: 'chatContent.payAgain', defaultMessage: 'Pay again' },
  againHint: { id: 'chatContent.payAgainHint', defaultMessage: 'An invoice can be paid only once.' },
});

const CONFIRM_MS = 4_000;

/**
 * Pays an invoice in a message. Renders nothing if there is no wallet, or if the payer would have to choose the amount.
 */
export function PayInvoiceButton({ invoice }: { readonly invoice: string }) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const hasWallet = payingWallet(useWalletConnections()) !== undefined;
  const { isLoading, notes } = usePaymentNotes();
  const { amountMsats, paymentHash: id } = parseBolt11(invoice);
  const note = notes.find((each) => each.id === id);
  const [isAsking, setAsking] = useState(false);
  useEffect(() => {
    if (!isAsking) return undefined;
    const timer = setTimeout(() => setAsking(false), CONFIRM_MS);
    return () => clearTimeout(timer);
  }, [isAsking]);

  const sats = amountMsats && wholeSats(amountMsats);
  const act = useMutation({
    networkMode: 'always',
    mutationFn: async (isAgain: boolean) => {
      if (!user || !id || !sats) return;
      const pay = async (): Promise<PaymentAnswer | undefined> => {
        const wallet = payingWallet(await loadConnections(user.pubkey));
        if (!wallet) return undefined; // It was just removed.
        const purpose = invoicePurpose(id);
        const begun = { id, purpose, rail: 'lightning', state: 'under-way', begunMs: deviceMs() } as const;
        const own = paymentNotesOf(user.pubkey);
        const answer = await payInvoice(own, wallet, { ...begun, comment: '', invoice, sats, wallet: wallet.id });
        return 'status' in answer ? answer : { status: answer.state === 'under-way' ? 'unknown' : 'paid' };
      };
      try {
        const follow = isAgain ? offerInvoiceAgain : askAboutPayment;
        const answer = await (note?.state === 'under-way' ? follow(user.pubkey, id) : pay());
        // Without an answer, another tab is asking and reports the outcome.
        if (answer) toastOutcome(sats, answer);
      } catch (error) {
        // A new payment couldn't even be noted, so nothing was paid. For an earlier one, the outcome remains unknown.
        const isOpen = note?.state === 'under-way';
        toastOutcome(sats, isOpen ? { status: 'unknown' } : { status: 'not-paid', reason: reasonOf(error) });
      }
    },
  });

  if (!sats || !id || isLoading) return null;
  const isPaid = note?.state === 'done' || note?.state === 'paid';
  if (isPaid)
    return (
      // Keeps the focus on the pressed button.
      <Button size="small" aria-disabled>
        {formatMessage(TEXTS.paid)}
      </Button>
    );
  if (!hasWallet || !user) return null;
  const label = () => {
    if (act.isPending) return formatMessage(TEXTS.paying);
    if (note?.state === 'under-way') return formatMessage(TEXTS.unknown);
    return isAsking ? formatMessage(TEXTS.confirm, { amount: formatZapAmount(sats) }) : formatMessage(TEXTS.pay);
  };
  const press = ({ detail }: MouseEvent) => {
    if (detail > 1) return; // A double click must not confirm the payment.
    if (note?.state !== 'under-way' && !isAsking) return setAsking(true);
    setAsking(false);
    act.mutate(false);
  };
  const pay = (
    <Button
      size="small"
      className="h-6.5 touch:h-8"
      variant={isAsking ? 'primary' : 'secondary'}
      busy={act.isPending}
      data-tip={formatMessage(TEXTS.hint)}
      onClick={press}
      // Neither must a held key.
      onKeyDown={(event) => event.key === 'Enter' && event.repeat && event.preventDefault()}
    >
      {label()}
    </Button>
  );
  if (note?.state !== 'under-way' || act.isPending || !isInvoiceOpen(note)) return pay;
  return (
    <>
      {pay}
      <Button
        size="small"
        className="h-6.5 touch:h-8"
        data-tip={formatMessage(TEXTS.againHint)}
        onClick={() => act.mutate(true)}
      >
        {formatMessage(TEXTS.again)}
      </Button>
    </>
  );
}
