import { Copy } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { copyOrToast } from '#src/shell/ui/toasts/copy-or-toast.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PaymentQr } from '../../payment-qr.tsx';

const TEXTS = messageDescriptorMap({
  invoiceCopied: { id: 'zapDialogImpl.invoiceCopied', defaultMessage: 'Invoice copied' },
  invoiceQr: { id: 'zapDialogImpl.invoiceQr', defaultMessage: 'Lightning invoice QR code' },
  invoice: { id: 'zapDialogImpl.invoice', defaultMessage: 'Lightning invoice' },
  copyInvoice: { id: 'zapDialogImpl.copyInvoice', defaultMessage: 'Copy invoice' },
  payWithWebln: { id: 'zapDialogImpl.payWithWebln', defaultMessage: 'Pay with WebLN' },
  openInWallet: { id: 'zapDialogImpl.openInWallet', defaultMessage: 'Open in Lightning Wallet' },
  scanHint: {
    id: 'zapDialogImpl.scanHint',
    defaultMessage: 'Scan the QR or copy the invoice to pay with any Lightning wallet.',
  },
});

export interface ManualInvoiceViewProps {
  readonly amount: string;
  readonly invoice: string;
  /** Given if a wallet has become available since. */
  readonly onPay: (() => void) | undefined;
}

/** For payments with a wallet that isn't connected to the app. */
export function ManualInvoiceView({ amount, invoice, onPay }: ManualInvoiceViewProps) {
  const { formatMessage } = useAppIntl();
  const copy = async () => {
    if (await copyOrToast(invoice)) toast({ title: formatMessage(TEXTS.invoiceCopied) });
  };
  return (
    <div className="grid justify-items-center gap-4">
      <p className="num text-3xl font-semibold">{amount}</p>
      {/* Upper-case text makes the QR code smaller. */}
      <PaymentQr value={invoice.toUpperCase()} label={formatMessage(TEXTS.invoiceQr)} />
      <div className="flex w-full items-center gap-2">
        <Input
          readOnly
          value={invoice}
          aria-label={formatMessage(TEXTS.invoice)}
          className="min-w-0 flex-1 font-mono md:text-sm"
          onClick={(event) => event.currentTarget.select()}
        />
        <IconButton label={formatMessage(TEXTS.copyInvoice)} onClick={() => void copy()}>
          <Copy aria-hidden />
        </IconButton>
      </div>
      {onPay && (
        <Button variant="primary" className="w-full" onClick={onPay}>
          {formatMessage(TEXTS.payWithWebln)}
        </Button>
      )}
      <Button
        variant={onPay ? 'outline' : 'primary'}
        className="w-full"
        onClick={() => window.location.assign(`lightning:${invoice}`)}
      >
        {formatMessage(TEXTS.openInWallet)}
      </Button>
      <p className="text-center text-sm text-muted-foreground">{formatMessage(TEXTS.scanHint)}</p>
    </div>
  );
}
