'use no memo';

import { Check, Copy, Zap } from 'lucide-react';
import { wholeSats } from '#src/wallet/amounts.ts';
import { formatZapAmount } from '#src/wallet/zaps/format-zap-amount.ts';
import { parseBolt11 } from '#src/wallet/lightning/parse-bolt11.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { useCopied } from '../use-copied.ts';

const MESSAGES = messageDescriptorMap({
  copyInvoice: { id: 'chatContent.copyInvoice', defaultMessage: 'Copy lightning invoice' },
  sats: { id: 'chatContent.sats', defaultMessage: '{amount} sats' },
});

const PayInvoiceButton = lazyPart(
  'elsewhere',
  async () => (await import('#src/wallet/payments/pay-invoice-button.tsx')).PayInvoiceButton,
);

const SHOWN_CHARS = 24;

/** A payment request that can be paid directly or copied into another wallet. */
export function LightningInvoiceChip({ invoice }: { readonly invoice: string }) {
  const { formatMessage, formatNumber } = useAppIntl();
  const { isCopied, copy } = useCopied(invoice);
  const sats = wholeSats(parseBolt11(invoice).amountMsats);
  const exactly = formatMessage(MESSAGES.sats, { amount: formatNumber(sats) });
  return (
    <span className="my-0.5 flex max-w-full flex-wrap items-center gap-1.5">
      <button
        type="button"
        data-tip={formatMessage(MESSAGES.copyInvoice) + (sats > 0 ? `\n${exactly}` : '')}
        className="flex w-fit max-w-full items-center gap-1.5 rounded-full bg-wash-2 px-2.5 py-1 text-sm hover:bg-wash-3"
        onClick={copy}
      >
        <Zap aria-hidden className="size-3.5 stroke-2" />
        <span className="num truncate font-medium">
          {sats > 0
            ? formatMessage(MESSAGES.sats, { amount: formatZapAmount(sats) })
            : `${invoice.slice(0, SHOWN_CHARS)}…`}
        </span>
        <span className="inline-flex items-center gap-1 text-muted-foreground">
          {isCopied ? <Check className="size-3.5 stroke-2" /> : <Copy className="size-3.5 stroke-2" />}
          {formatMessage(isCopied ? COMMON_MESSAGES.copied : COMMON_MESSAGES.copy)}
        </span>
      </button>
      {sats > 0 && (
        <SeldomPart>
          <PayInvoiceButton invoice={invoice} />
        </SeldomPart>
      )}
    </span>
  );
}
