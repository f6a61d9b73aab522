import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { AmountField, ONCHAIN_ZAP_PRESETS } from '../amount-field.tsx';
import { formatAmount, formatEnteredAmount, formatSats, isLargeUsdAmount, satsOf } from '../amounts.ts';
import { useEnteredAmount } from '../zaps/dialog/use-entered-amount.ts';
import { SATS_TO, ZapSendRow } from '../zaps/dialog/zap-send-row.tsx';
import { FeeButton } from './fee-button.tsx';
import { chooseFeeTier, feeRate, type FeeTier } from './fee-tiers.ts';
import { coinsTakenText, dustText, silentText, type OnchainStep } from './pay-onchain.ts';
import { planPayment } from './plan-payment.ts';
import { useCoins } from './use-coins.ts';
import type { OnchainAmount } from './use-onchain-zap.ts';

const TEXTS = messageDescriptorMap({
  waitingForPrice: { id: 'onchainZapContent.error.price', defaultMessage: 'Waiting for BTC price…' },
  enterAmount: { id: 'onchainZapContent.error.amount', defaultMessage: 'Enter an amount.' },
  noBitcoin: { id: 'onchainZapContent.error.noBitcoin', defaultMessage: "You don't have any Bitcoin yet." },
  insufficient: { id: 'onchainZapContent.insufficient', defaultMessage: 'Not enough Bitcoin' },
  send: { id: 'onchainZapContent.send', defaultMessage: 'Send {amount}' },
  confirmSend: { id: 'onchainZapContent.confirmSend', defaultMessage: 'Tap again to send {amount}' },
  balance: { id: 'onchainZapContent.balance', defaultMessage: 'Balance: {amount}' },
  satsWithFee: { id: 'onchainZapContent.satsWithFee', defaultMessage: '{amount} to {name}, {fee} for the network' },
  processing: { id: 'onchainZapContent.progress.processing', defaultMessage: 'Processing…' },
});
const STEPS = messageDescriptorMap({
  building: { id: 'onchainZapContent.progress.building', defaultMessage: 'Building…' },
  signing: { id: 'onchainZapContent.progress.signing', defaultMessage: 'Signing…' },
  broadcasting: { id: 'onchainZapContent.progress.broadcasting', defaultMessage: 'Broadcasting…' },
  publishing: { id: 'onchainZapContent.progress.publishing', defaultMessage: 'Publishing…' },
});

const FIRST_AMOUNT = { usd: 5, sats: 5_000 };

export interface OnchainZapFormProps {
  /** Of the recipient. */
  readonly name: string;
  readonly mayComment: boolean;
  readonly isPaying: boolean;
  readonly step: OnchainStep | undefined;
  /** Why the last attempt failed. */
  readonly failure: string | undefined;
  readonly onSend: (amount: OnchainAmount) => void;
}

export function OnchainZapForm({ failure, isPaying, mayComment, name, onSend, step }: OnchainZapFormProps) {
  const { formatMessage } = useAppIntl();
  const { currency, price, sats, setValue, value } = useEnteredAmount(FIRST_AMOUNT);
  const { areCoinsTaken, coins, estimates, isFailed } = useCoins();
  const [picked, setPicked] = useState<FeeTier>();
  const [isEditing, setEditing] = useState(false);
  const [comment, setComment] = useState<string>();
  /** Hidden as soon as the amount differs from `sats`. */
  const [error, setError] = useState<{ readonly text: string | undefined; readonly sats: number }>();
  const [armedFor, setArmedFor] = useState<string>();

  const tier = picked ?? chooseFeeTier(estimates, coins, sats);
  const rate = estimates && feeRate(tier, estimates);
  const plan = coins && rate && sats > 0 ? planPayment({ coins, rate, sats }) : undefined;
  const hasCoins = coins !== undefined && coins.length > 0;
  const fee = hasCoins ? plan?.fee : undefined;
  const isShort = hasCoins && plan?.status === 'short';
  const total = satsOf(sats + (fee ?? 0));
  const isLarge = isLargeUsdAmount(total, price);
  const asked = [sats, rate, price].join();
  const isArmed = isLarge && armedFor === asked;
  const amount = total > 0 ? formatAmount(total, currency, price) : formatEnteredAmount(value, currency);

  const parts = { amount: formatSats(sats), name };
  const withFee = fee !== undefined && formatMessage(TEXTS.satsWithFee, { ...parts, fee: formatSats(fee) });
  const terms = sats > 0 ? withFee || formatMessage(SATS_TO, parts) : undefined;

  const refusal = (): string | undefined => {
    if (currency === 'usd' && price === undefined) return formatMessage(TEXTS.waitingForPrice);
    if (sats === 0) return formatMessage(TEXTS.enterAmount);
    if (!plan) return silentText();
    if (!hasCoins) return areCoinsTaken ? coinsTakenText() : formatMessage(TEXTS.noBitcoin);
    return plan.status === 'dust' ? dustText(sats) : undefined;
  };
  const send = () => {
    const text = refusal();
    setError({ text, sats });
    if (text !== undefined || !rate || fee === undefined) return;
    if (isLarge && !isArmed) setArmedFor(asked);
    else onSend({ sats, comment: comment?.trim() ?? '', rate, shownFee: fee });
  };
  const label = () => {
    if (isPaying) return formatMessage(step ? STEPS[step] : TEXTS.processing);
    if (isShort) return formatMessage(TEXTS.insufficient);
    return formatMessage(isArmed ? TEXTS.confirmSend : TEXTS.send, { amount });
  };
  const isLoading = !isFailed && (!coins || !estimates);
  const shownError = isPaying ? undefined : error?.sats === sats ? (error.text ?? failure) : undefined;
  return (
    <div className="grid gap-4">
      <AmountField
        value={value}
        onValueChange={(next) => {
          setValue(next);
          setArmedFor(undefined);
        }}
        currency={currency}
        editing={isEditing}
        setEditing={setEditing}
        presets={ONCHAIN_ZAP_PRESETS}
        invalid={isShort}
      />
      {shownError && <ErrorLine className="justify-center">{shownError}</ErrorLine>}
      <ZapSendRow
        label={label()}
        terms={terms}
        comment={comment}
        onCommentChange={mayComment ? setComment : undefined}
        isAlarming={isLarge || isShort}
        isBusy={isPaying}
        disabled={isLoading || isShort || Number(value) === 0}
        onSend={send}
      />
      {sats > 0 && (
        <p className="flex flex-wrap justify-between gap-2 text-sm text-muted-foreground">
          <FeeButton
            fee={fee === undefined ? undefined : formatAmount(fee, currency, price)}
            disabled={isPaying}
            {...{ estimates, tier }}
            onPick={(next) => {
              setPicked(next);
              setArmedFor(undefined);
            }}
          />
          {coins?.length === 0 && !areCoinsTaken && (
            <span className="py-1">{formatMessage(TEXTS.balance, { amount: formatAmount(0, currency, price) })}</span>
          )}
        </p>
      )}
    </div>
  );
}
