import { MessageSquareText } from 'lucide-react';
import { useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { AmountField, LIGHTNING_ZAP_PRESETS } from '../../amount-field.tsx';
import { amountToSats, formatAmount, formatEnteredAmount, isLargeUsdAmount, type Sats } from '../../amounts.ts';
import { useBtcPrice } from '../../btc-price.ts';
import { NEEDS_WALLET } from '../zap-message.ts';

const TEXTS = messageDescriptorMap({
  walletRequired: {
    id: 'zapDialogImpl.walletRequired',
    defaultMessage:
      'Private zaps need a payment proof. Connect a wallet (Settings → Wallet) or switch to Bitcoin or another method from the menu above.',
  },
  commentPlaceholder: { id: 'zapDialogImpl.commentPlaceholder', defaultMessage: 'Add a comment (optional)' },
  comment: { id: 'zapDialogImpl.comment', defaultMessage: 'Comment' },
  addComment: { id: 'zapDialogImpl.addComment', defaultMessage: 'Add a comment' },
  creatingInvoice: { id: 'zapDialogImpl.creatingInvoice', defaultMessage: 'Creating invoice…' },
  paying: { id: 'zapDialogImpl.paying', defaultMessage: 'Paying…' },
  tapAgain: { id: 'zapDialogImpl.tapAgain', defaultMessage: 'Tap again to send {amount}' },
  send: { id: 'zapDialogImpl.send', defaultMessage: 'Send {amount}' },
  waitingForPrice: { id: 'zapDialogImpl.waitingForPrice', defaultMessage: 'Waiting for BTC price…' },
  enterAmount: { id: 'zapDialogImpl.enterAmount', defaultMessage: 'Enter an amount.' },
});

const MAX_COMMENT_LENGTH = 280;
const FIRST_AMOUNT = { usd: 0.5, sats: 500 };

export interface LightningZapFormProps {
  readonly status: 'idle' | 'resolving' | 'paying';
  /** Nothing here can pay and give the proof that a private zap needs. */
  readonly needsWallet: boolean;
  /** The person can be paid without Lightning. */
  readonly hasOtherWays: boolean;
  readonly onSend: (amount: { readonly sats: Sats; readonly comment: string }) => void;
}

export function LightningZapForm({ hasOtherWays, needsWallet, onSend, status }: LightningZapFormProps) {
  const { formatMessage } = useAppIntl();
  const chosen = useSetting('currencyDisplay');
  const { isLoading, price } = useBtcPrice();
  // While no explorer knows the price, people can still pay in sats.
  const currency = price === undefined && !isLoading ? 'sats' : chosen;
  const [entered, setEntered] = useState<{ readonly value: number | string; readonly currency: typeof currency }>();
  const [isEditing, setEditing] = useState(false);
  const [comment, setComment] = useState<string>();
  const [error, setError] = useState<string>();
  const [armedFor, setArmedFor] = useState<Sats>();

  const value = entered?.currency === currency ? entered.value : FIRST_AMOUNT[currency];
  const sats = amountToSats(value, currency, price);
  const amount = sats > 0 ? formatAmount(sats, currency, price) : formatEnteredAmount(value, currency);
  const isLarge = isLargeUsdAmount(sats, price);
  const isArmed = isLarge && armedFor === sats;
  const isBusy = status !== 'idle';

  const send = () => {
    setError(undefined);
    if (currency === 'usd' && price === undefined) setError(formatMessage(TEXTS.waitingForPrice));
    else if (sats === 0) setError(formatMessage(TEXTS.enterAmount));
    else if (isLarge && !isArmed) setArmedFor(sats);
    else onSend({ sats, comment: comment ?? '' });
  };
  const sendLabel = () => {
    if (isBusy) return formatMessage(status === 'paying' ? TEXTS.paying : TEXTS.creatingInvoice);
    return formatMessage(isArmed ? TEXTS.tapAgain : TEXTS.send, { amount });
  };
  return (
    <div className="grid gap-4">
      <AmountField
        value={value}
        onValueChange={(next) => {
          setEntered({ value: next, currency });
          setError(undefined);
        }}
        currency={currency}
        editing={isEditing}
        setEditing={setEditing}
        presets={LIGHTNING_ZAP_PRESETS}
      />
      {error && (
        <p role="alert" className="text-center text-sm text-destructive">
          {error}
        </p>
      )}
      {needsWallet && (
        <p className="text-sm text-warning">{formatMessage(hasOtherWays ? TEXTS.walletRequired : NEEDS_WALLET)}</p>
      )}
      {comment !== undefined && (
        <Input
          // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens when somebody wants to write
          autoFocus
          value={comment}
          maxLength={MAX_COMMENT_LENGTH}
          placeholder={formatMessage(TEXTS.commentPlaceholder)}
          aria-label={formatMessage(TEXTS.comment)}
          onChange={(event) => setComment(event.currentTarget.value)}
        />
      )}
      <div className="flex gap-2">
        <Button
          variant={isLarge && !isBusy ? 'destructive' : 'primary'}
          className="flex-1"
          busy={isBusy}
          disabled={needsWallet || Number(value) === 0}
          onClick={send}
        >
          {sendLabel()}
        </Button>
        <Button
          aria-pressed={comment !== undefined}
          aria-label={formatMessage(TEXTS.addComment)}
          data-tip={formatMessage(TEXTS.addComment)}
          variant={comment?.trim() ? 'primary' : 'secondary'}
          icon={<MessageSquareText aria-hidden className="size-4" />}
          onClick={() => setComment(comment === undefined ? '' : undefined)}
        />
      </div>
    </div>
  );
}
