import { Clock } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ToneTile } from '#src/shell/ui/overlays/dialog.tsx';
import { BROWSER_WALLET } from '../../payments/browser-wallet.ts';
import { areCoinsFree, isInvoiceOpen, type PaymentNote } from '../../payments/payment-notes.ts';
import type { OpenPaymentStep } from './use-zap.ts';

const TEXTS = messageDescriptorMap({
  title: { id: 'zapDialogImpl.notKnownYet', defaultMessage: 'Not known yet' },
  text: {
    id: 'zapDialogImpl.mayBePaid',
    defaultMessage:
      "{amount} may be on the way: your wallet hasn't said yet. OSTREL keeps asking. Look into your wallet before you pay in another way.",
  },
  untraced: {
    id: 'zapDialogImpl.walletCantTell',
    defaultMessage: "{amount} may have left: your wallet can't tell OSTREL. Look into your wallet to find out.",
  },
  onChain: {
    id: 'zapDialogImpl.mayBeOnChain',
    defaultMessage:
      '{amount} may be on the way: no explorer has said yet that it has the payment. OSTREL sends the same one until that is known, so nothing is paid twice.',
  },
  dropped: {
    id: 'zapDialogImpl.droppedOnChain',
    defaultMessage: 'No explorer has your payment of {amount} any more, but a block may still take it.',
  },
  check: { id: 'zapDialogImpl.checkAgain', defaultMessage: 'Check again' },
});
/** Ways to continue, each with what the user needs to know first. */
const STEPS = {
  'pay-again': messageDescriptorMap({
    hint: {
      id: 'zapDialogImpl.sameInvoiceHint',
      defaultMessage: 'You can try the same invoice again: it can be paid only once.',
    },
    label: { id: 'zapDialogImpl.sameInvoice', defaultMessage: 'Pay the same invoice' },
  }),
  'give-up': messageDescriptorMap({
    hint: {
      id: 'zapDialogImpl.giveUpHint',
      defaultMessage: 'If your wallet shows no payment, you can pay anew. If it went through after all, you pay twice.',
    },
    label: { id: 'zapDialogImpl.giveUp', defaultMessage: 'My wallet shows no payment' },
  }),
  replace: messageDescriptorMap({
    hint: {
      id: 'zapDialogImpl.replaceHint',
      defaultMessage: 'You can make a new payment with the same coins: only one of the two can go through.',
    },
    label: { id: 'zapDialogImpl.replace', defaultMessage: 'Make a new payment' },
  }),
};

export interface UnknownPaymentViewProps {
  readonly amount: string;
  readonly note: PaymentNote;
  readonly hasWallet: boolean;
  readonly isBusy: boolean;
  readonly onStep: (step: OpenPaymentStep) => void;
}

/** Replaces all forms that could pay a second time. */
export function UnknownPaymentView({ amount, hasWallet, isBusy, note, onStep }: UnknownPaymentViewProps) {
  const { formatMessage } = useAppIntl();
  const { askedAgain = [], untracedMs, wallet } = note;
  const isOnChain = note.rail === 'onchain';
  const wayOut = wayOutOf(note, hasWallet);
  const text = () => {
    if (isOnChain) return wayOut ? TEXTS.dropped : TEXTS.onChain;
    return untracedMs === undefined ? TEXTS.text : TEXTS.untraced;
  };
  // The browser's wallet can't be asked about a payment.
  const canCheck = isOnChain || [wallet, ...askedAgain].some((id) => id !== BROWSER_WALLET);
  return (
    <div role="status" className="grid justify-items-center gap-3 text-center">
      <ToneTile tone="warning">
        <Clock />
      </ToneTile>
      <h3 className="text-lg font-semibold">{formatMessage(TEXTS.title)}</h3>
      <p className="text-balance text-muted-foreground">{formatMessage(text(), { amount })}</p>
      {canCheck && (
        <Button variant="primary" className="mt-2 w-full" busy={isBusy} onClick={() => onStep('check')}>
          {formatMessage(TEXTS.check)}
        </Button>
      )}
      {wayOut && (
        <>
          <p className="mt-2 text-sm text-balance text-muted-foreground">{formatMessage(STEPS[wayOut].hint)}</p>
          <Button className="w-full" disabled={isBusy} onClick={() => onStep(wayOut)}>
            {formatMessage(STEPS[wayOut].label)}
          </Button>
        </>
      )}
    </div>
  );
}

function wayOutOf(note: PaymentNote, hasWallet: boolean): keyof typeof STEPS | undefined {
  if (note.rail === 'onchain') return areCoinsFree(note) ? 'replace' : undefined;
  if (isInvoiceOpen(note)) return hasWallet ? 'pay-again' : undefined;
  return 'give-up';
}
