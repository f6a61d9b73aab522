import { Check, Copy } from 'lucide-react';
import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import type { PaymentMethod } from '#src/accounts/lists/payments/payment-types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { shareUrl } from '#src/media/device/share.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PaymentQr } from './payment-qr.tsx';
import { useCopiedText } from './use-copied-text.ts';

const TEXTS = messageDescriptorMap({
  qrLabel: { id: 'genericPaymentContent.qrLabel', defaultMessage: '{method} payment QR code' },
  copyAddress: { id: 'genericPaymentContent.copyAddress', defaultMessage: 'Copy {method} address' },
  copied: { id: 'genericPaymentContent.copiedDescription', defaultMessage: '{method} address copied to clipboard' },
  openIn: { id: 'genericPaymentContent.openIn', defaultMessage: 'Open in {method}' },
});

const MAX_SHOWN = 24;

export interface GenericPaymentContentProps {
  readonly method: Pick<PaymentMethod, 'label' | 'uri'>;
  readonly target: Pick<PaymentTarget, 'authority'>;
}

/** For payment methods that the app can't pay with itself. */
export function GenericPaymentContent({ method, target: { authority } }: GenericPaymentContentProps) {
  const { formatMessage } = useAppIntl();
  const link = method.uri?.(authority);
  const named = { method: method.label };
  const { copy, isCopied } = useCopiedText(authority, formatMessage(TEXTS.copied, named));
  return (
    <div className="grid justify-items-center gap-4">
      <PaymentQr value={link ?? authority} label={formatMessage(TEXTS.qrLabel, named)} />
      <Button
        variant="ghost"
        className="font-mono"
        icon={isCopied ? <Check aria-hidden className="size-4" /> : <Copy aria-hidden className="size-4" />}
        data-tip={authority}
        aria-label={formatMessage(TEXTS.copyAddress, named)}
        onClick={copy}
      >
        {shortAuthority(authority)}
      </Button>
      {link && (
        <Button variant="primary" className="w-full" onClick={() => void shareUrl(link)}>
          {formatMessage(TEXTS.openIn, named)}
        </Button>
      )}
    </div>
  );
}

const shortAuthority = (authority: string): string =>
  authority.length > MAX_SHOWN ? `${authority.slice(0, 12)}...${authority.slice(-8)}` : authority;
