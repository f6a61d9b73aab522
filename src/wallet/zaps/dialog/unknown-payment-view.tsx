import { Clock } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ToneTile } from '#src/shell/ui/overlays/dialog.tsx';

const TEXTS = messageDescriptorMap({
  title: { id: 'zapDialogImpl.notKnownYet', defaultMessage: 'Not known yet' },
  text: {
    id: 'zapDialogImpl.mayBePaid',
    defaultMessage:
      "{amount} may be on the way: your wallet hasn't said yet. OSTREL keeps asking. Look into your wallet before you pay in another way.",
  },
  onChain: {
    id: 'zapDialogImpl.mayBeOnChain',
    defaultMessage:
      '{amount} may be on the way: no explorer has said yet that it has the payment. OSTREL sends the same one until that is known, so nothing is paid twice.',
  },
  check: { id: 'zapDialogImpl.checkAgain', defaultMessage: 'Check again' },
});

export interface UnknownPaymentViewProps {
  readonly amount: string;
  readonly isOnChain: boolean;
  readonly isChecking: boolean;
  readonly onCheck: () => void;
}

/** Stands in place of everything that could pay a second time. */
export function UnknownPaymentView({ amount, isChecking, isOnChain, onCheck }: UnknownPaymentViewProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div role="status" className="grid justify-items-center gap-3 text-center">
      <ToneTile tone="warning">
        <Clock />
      </ToneTile>
      <h3 className="text-lg font-semibold">{formatMessage(TEXTS.title)}</h3>
      <p className="text-balance text-muted-foreground">
        {formatMessage(isOnChain ? TEXTS.onChain : TEXTS.text, { amount })}
      </p>
      <Button variant="primary" className="mt-2 w-full" busy={isChecking} onClick={onCheck}>
        {formatMessage(TEXTS.check)}
      </Button>
    </div>
  );
}
