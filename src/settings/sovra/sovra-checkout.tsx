import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { usePrice } from './use-price.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'sovraSettings.orderTitle', defaultMessage: 'Your order' },
  footer: { id: 'sovraSettings.orderFooter', defaultMessage: "Cancel anytime. You'll get every cent back." },
  item: { id: 'sovraSettings.orderItem', defaultMessage: 'OSTREL Sovra, forever' },
  fees: { id: 'sovraSettings.orderFees', defaultMessage: 'Hidden fees' },
  feesValue: { id: 'sovraSettings.orderFeesValue', defaultMessage: 'None, we checked' },
  payment: { id: 'sovraSettings.orderPayment', defaultMessage: 'Payment method' },
  paymentValue: { id: 'sovraSettings.orderPaymentValue', defaultMessage: 'Not needed' },
  total: { id: 'sovraSettings.orderTotal', defaultMessage: 'Total' },
  pay: { id: 'sovraSettings.pay', defaultMessage: 'Pay {amount}' },
  processing: { id: 'sovraSettings.processing', defaultMessage: 'Processing your payment of {amount}…' },
  reconsider: { id: 'sovraSettings.reconsider', defaultMessage: 'Let me think about it' },
  publicNote: {
    id: 'sovraSettings.publicNote',
    defaultMessage: 'Sovra is saved to your public profile, so others can see your badge and styles.',
  },
});

export interface SovraCheckoutProps {
  readonly processing: boolean;
  readonly onPay: () => void;
  readonly onBack: () => void;
}

export function SovraCheckout({ processing, onPay, onBack }: SovraCheckoutProps) {
  const { formatMessage } = useAppIntl();
  const amount = usePrice();
  const title = (
    <span ref={takeLostFocus} tabIndex={-1}>
      {formatMessage(MESSAGES.title)}
    </span>
  );
  return (
    <>
      <SettingsSection title={title} footer={formatMessage(MESSAGES.footer)}>
        <SettingsRow label={formatMessage(MESSAGES.item)} value={amount} />
        <SettingsRow label={formatMessage(MESSAGES.fees)} value={formatMessage(MESSAGES.feesValue)} />
        <SettingsRow label={formatMessage(MESSAGES.payment)} value={formatMessage(MESSAGES.paymentValue)} />
        <SettingsRow
          label={<b>{formatMessage(MESSAGES.total)}</b>}
          value={<b className="text-foreground">{amount}</b>}
        />
      </SettingsSection>
      <div className="grid gap-2 text-center">
        <Button variant="primary" size="large" busy={processing} onClick={onPay}>
          {formatMessage(processing ? MESSAGES.processing : MESSAGES.pay, { amount })}
        </Button>
        {!processing && (
          <Button variant="ghost" onClick={onBack}>
            {formatMessage(MESSAGES.reconsider)}
          </Button>
        )}
        <p className="text-sm text-balance text-muted-foreground">{formatMessage(MESSAGES.publicNote)}</p>
      </div>
    </>
  );
}
