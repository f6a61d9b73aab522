import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { AmountField, LIGHTNING_ZAP_PRESETS } from '../../amount-field.tsx';
import { formatAmount, formatEnteredAmount, formatSats, isLargeUsdAmount, type Sats } from '../../amounts.ts';
import { NEEDS_WALLET } from '../zap-message.ts';
import { useEnteredAmount } from './use-entered-amount.ts';
import { SATS_TO, ZapSendRow } from './zap-send-row.tsx';

const TEXTS = messageDescriptorMap({
  walletRequired: {
    id: 'zapDialogImpl.walletRequired',
    defaultMessage:
      'Private zaps need a payment proof. Connect a wallet (Settings → Wallet) or switch to Bitcoin or another method from the menu above.',
  },
  creatingInvoice: { id: 'zapDialogImpl.creatingInvoice', defaultMessage: 'Creating invoice…' },
  paying: { id: 'zapDialogImpl.paying', defaultMessage: 'Paying…' },
  tapAgain: { id: 'zapDialogImpl.tapAgain', defaultMessage: 'Tap again to send {amount}' },
  send: { id: 'zapDialogImpl.send', defaultMessage: 'Send {amount}' },
  waitingForPrice: { id: 'zapDialogImpl.waitingForPrice', defaultMessage: 'Waiting for BTC price…' },
  enterAmount: { id: 'zapDialogImpl.enterAmount', defaultMessage: 'Enter an amount.' },
});

const FIRST_AMOUNT = { usd: 0.5, sats: 500 };

export interface LightningZapFormProps {
  /** Of the recipient. */
  readonly name: string;
  readonly status: 'idle' | 'resolving' | 'paying';
  /** No wallet is available that provides the proof for a private zap. */
  readonly needsWallet: boolean;
  /** Whether the recipient can also be paid without Lightning. */
  readonly hasOtherWays: boolean;
  readonly mayComment: boolean;
  readonly onSend: (amount: { readonly sats: Sats; readonly comment: string }) => void;
}

export function LightningZapForm({
  hasOtherWays,
  mayComment,
  name,
  needsWallet,
  onSend,
  status,
}: LightningZapFormProps) {
  const { formatMessage } = useAppIntl();
  const { currency, price, sats, setValue, value } = useEnteredAmount(FIRST_AMOUNT);
  const [isEditing, setEditing] = useState(false);
  const [comment, setComment] = useState<string>();
  const [error, setError] = useState<string>();
  const [armedFor, setArmedFor] = useState<Sats>();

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
          setValue(next);
          setError(undefined);
          setArmedFor(undefined);
        }}
        currency={currency}
        editing={isEditing}
        setEditing={setEditing}
        presets={LIGHTNING_ZAP_PRESETS}
      />
      {error && <ErrorLine className="justify-center">{error}</ErrorLine>}
      {needsWallet && (
        <p className="text-sm text-warning">{formatMessage(hasOtherWays ? TEXTS.walletRequired : NEEDS_WALLET)}</p>
      )}
      <ZapSendRow
        label={sendLabel()}
        terms={sats > 0 ? formatMessage(SATS_TO, { amount: formatSats(sats), name }) : undefined}
        comment={comment}
        onCommentChange={mayComment ? setComment : undefined}
        isAlarming={isLarge}
        isBusy={isBusy}
        disabled={needsWallet || Number(value) === 0}
        onSend={send}
      />
    </div>
  );
}
