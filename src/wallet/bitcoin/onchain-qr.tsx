import { Bitcoin, Check, Copy, Info } from 'lucide-react';
import { useContext, useState } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Alert, AlertDescription } from '#src/shell/ui/status/alert.tsx';
import { AmountField, ONCHAIN_ZAP_PRESETS } from '../amount-field.tsx';
import { formatAmount, formatNumber } from '../amounts.ts';
import { PaymentQr } from '../payment-qr.tsx';
import { useCopiedText } from '../use-copied-text.ts';
import { useEnteredAmount } from '../zaps/dialog/use-entered-amount.ts';
import { paymentLink } from './payment-link.ts';
import type { BitcoinRecipient } from './recipient.ts';

const TEXTS = messageDescriptorMap({
  unsupported: {
    id: 'onchainZapContent.unsupported',
    defaultMessage:
      "{signer, select, extension {Your browser extension can't sign Bitcoin transactions.} bunker {Your remote signer can't sign Bitcoin transactions.} other {Your signer can't sign Bitcoin transactions.}} You can still zap by scanning this QR from any Bitcoin wallet.",
  },
  silent: {
    id: 'onchainZapContent.signerSilent',
    defaultMessage:
      "Your signer hasn't answered, so nothing was sent. Try again, or scan this QR from any Bitcoin wallet.",
  },
  noCoins: {
    id: 'onchainZapContent.noCoins',
    defaultMessage:
      "You don't have any Bitcoin here yet. You can still zap by scanning this QR from any Bitcoin wallet.",
  },
  qrLabel: { id: 'onchainZapContent.qrLabel', defaultMessage: 'Bitcoin payment QR code' },
  chooseAmount: {
    id: 'onchainZapContent.chooseAmount',
    defaultMessage: 'Choose an amount above to generate a payment QR.',
  },
  loadingPrice: { id: 'onchainZapContent.loadingPrice', defaultMessage: 'Loading BTC price…' },
  sats: { id: 'onchainZapContent.sats', defaultMessage: '{amount} sats' },
  to: { id: 'onchainZapContent.to', defaultMessage: 'To:' },
  copyAddress: { id: 'onchainZapContent.copyAddress', defaultMessage: 'Copy address' },
  addressCopied: { id: 'onchainZapContent.addressCopied', defaultMessage: 'Address copied to clipboard' },
  linkCopied: { id: 'onchainZapContent.linkCopied', defaultMessage: 'Payment link copied to clipboard' },
  unattributed: {
    id: 'onchainZapContent.unattributed',
    defaultMessage:
      "Because we can't see your transaction, this zap won't be attributed to you. The recipient will still get the Bitcoin.",
  },
});

const FIRST_AMOUNT = { usd: 5, sats: 5_000 };

/** Why the user has to pay with another wallet. Only `unsupported` is permanent. */
export type QrReason = 'unsupported' | 'silent' | 'noCoins';

interface OnchainQrFallbackProps {
  readonly recipient: BitcoinRecipient;
  readonly reason: QrReason;
  readonly onRetry: () => void;
  readonly onClose: () => void;
}

/** A QR code for any other wallet, if the login can't pay or may not be able to. */
export function OnchainQrFallback({ onClose, onRetry, reason, recipient }: OnchainQrFallbackProps) {
  const { formatMessage } = useAppIntl();
  const method = useContext(CurrentUserContext).user?.method;
  const { currency, price, sats, setValue, value } = useEnteredAmount(FIRST_AMOUNT);
  const [isEditing, setEditing] = useState(false);
  const { address } = recipient;
  const link = paymentLink(recipient, sats);
  const ofAddress = useCopiedText(address, formatMessage(TEXTS.addressCopied));
  const ofLink = useCopiedText(link, formatMessage(TEXTS.linkCopied));
  const hasAmount = sats > 0 && link !== '';
  const isPriceMissing = currency === 'usd' && price === undefined;
  return (
    <div className="grid gap-4">
      <p className="text-sm text-muted-foreground">{formatMessage(TEXTS[reason], { signer: method ?? 'other' })}</p>
      {reason !== 'unsupported' && <Button onClick={onRetry}>{formatMessage(COMMON_MESSAGES.tryAgain)}</Button>}
      <AmountField
        value={value}
        onValueChange={setValue}
        currency={currency}
        editing={isEditing}
        setEditing={setEditing}
        presets={ONCHAIN_ZAP_PRESETS}
      />
      <div className="grid justify-items-center gap-2 text-center">
        {hasAmount ? (
          <PaymentQr value={link} label={formatMessage(TEXTS.qrLabel)} />
        ) : (
          <p className="grid size-59 place-items-center rounded-md border border-dashed border-line p-6 text-balance text-muted-foreground">
            {formatMessage(isPriceMissing ? TEXTS.loadingPrice : TEXTS.chooseAmount)}
          </p>
        )}
        {hasAmount && (
          <p className="num text-sm text-muted-foreground">
            {currency === 'usd' && `${formatAmount(sats, currency, price)} · `}
            {formatMessage(TEXTS.sats, { amount: formatNumber(sats) })}
          </p>
        )}
        <p className="flex items-center gap-1.5 text-sm" data-tip={address}>
          {formatMessage(TEXTS.to)}
          <Bitcoin aria-hidden className="size-4" />
          <span className="font-mono">{`${address.slice(0, 10)}…${address.slice(-8)}`}</span>
        </p>
      </div>
      <div className="grid grid-cols-2 gap-2">
        <Button icon={<CopyMark isCopied={ofAddress.isCopied} />} disabled={!address} onClick={ofAddress.copy}>
          {formatMessage(TEXTS.copyAddress)}
        </Button>
        <Button icon={<CopyMark isCopied={ofLink.isCopied} />} disabled={!hasAmount} onClick={ofLink.copy}>
          {formatMessage(COMMON_MESSAGES.copyLink)}
        </Button>
      </div>
      <Alert>
        <Info aria-hidden />
        <AlertDescription>{formatMessage(TEXTS.unattributed)}</AlertDescription>
      </Alert>
      <Button variant="primary" onClick={onClose}>
        {formatMessage(COMMON_MESSAGES.done)}
      </Button>
    </div>
  );
}

const CopyMark = ({ isCopied }: { readonly isCopied: boolean }) =>
  isCopied ? <Check aria-hidden className="size-4" /> : <Copy aria-hidden className="size-4" />;
