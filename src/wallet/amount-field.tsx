import { useEffect, useRef, type KeyboardEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { type Currency, enteredNumber, formatEnteredUsd, formatNumber } from './amounts.ts';
import { formatZapAmount } from './zaps/format-zap-amount.ts';

const TEXTS = messageDescriptorMap({
  label: { id: 'amountField.label', defaultMessage: 'Amount' },
  edit: { id: 'amountField.editLabel', defaultMessage: 'Edit {label}' },
  input: { id: 'amountField.inputLabel', defaultMessage: '{label} in {unit}' },
  presets: { id: 'amountField.presets', defaultMessage: 'Common amounts' },
});

export type AmountPresets = Readonly<Record<Currency, readonly number[]>>;

export const LIGHTNING_ZAP_PRESETS: AmountPresets = {
  usd: [0.1, 0.5, 1, 2, 5],
  sats: [100, 500, 1_000, 2_100, 5_000],
};

export const ONCHAIN_ZAP_PRESETS: AmountPresets = {
  usd: [1, 5, 20, 50, 100],
  sats: [1_000, 5_000, 20_000, 50_000, 100_000],
};

export interface AmountFieldProps {
  /** The typed text, or the number of a preset. */
  readonly value: number | string;
  readonly onValueChange: (value: number | string) => void;
  readonly currency: Currency;
  readonly editing: boolean;
  readonly setEditing: (isEditing: boolean) => void;
  readonly presets: AmountPresets;
  readonly invalid?: boolean;
}

/** A large, editable amount with presets. */
export function AmountField(props: AmountFieldProps) {
  const { currency, editing, invalid = false, onValueChange, presets, setEditing, value } = props;
  const { formatMessage } = useAppIntl();
  const input = useRef<HTMLInputElement>(null);
  const label = formatMessage(TEXTS.label);
  useEffect(() => {
    if (editing) input.current?.select();
  }, [editing]);
  const close = () => {
    setEditing(false);
    if (String(value).trim() === '') onValueChange(0);
  };
  const closeByEnter = (event: KeyboardEvent) => {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    close();
  };
  const isUsd = currency === 'usd';
  const classes = cn('num text-4xl font-semibold', invalid && 'text-destructive');
  const unit = <span className="text-lg font-medium text-muted-foreground">sats</span>;
  return (
    <div className="grid gap-4">
      <div className="flex min-h-14 items-center justify-center">
        {editing ? (
          <label className={cn('flex items-baseline', !isUsd && 'gap-1.5', classes)}>
            {isUsd && '$'}
            <input
              ref={input}
              data-large
              type="number"
              inputMode="decimal"
              min={0}
              step={isUsd ? 0.01 : 1}
              // oxlint-disable-next-line jsx-a11y/no-autofocus -- it opens when somebody wants to type
              autoFocus
              aria-label={formatMessage(TEXTS.input, { label, unit: isUsd ? 'USD' : 'sats' })}
              value={value}
              onChange={(event) => onValueChange(event.currentTarget.value)}
              onKeyDown={closeByEnter}
              onBlur={close}
              className="max-w-52 appearance-none bg-transparent text-start outline-none [&::-webkit-inner-spin-button]:appearance-none"
              style={{ width: `${Math.max(2, String(value).length + 1)}ch` }}
            />
            {!isUsd && unit}
          </label>
        ) : (
          <button
            type="button"
            className={cn('flex items-baseline gap-1.5 rounded-md px-3 py-1 hover:bg-wash-2', classes)}
            onClick={() => setEditing(true)}
          >
            <span className="sr-only">{formatMessage(TEXTS.edit, { label })}</span>
            {shownAmount(value, currency)}
            {!isUsd && unit}
          </button>
        )}
      </div>
      <SegmentedChoice
        label={formatMessage(TEXTS.presets)}
        className="grid grid-cols-5"
        options={presets[currency].map((preset) => ({ value: String(preset), label: presetLabel(preset, currency) }))}
        value={String(Number(value))}
        onChange={(preset) => {
          onValueChange(Number(preset));
          setEditing(false);
        }}
      />
    </div>
  );
}

const presetLabel = (value: number, currency: Currency): string =>
  currency === 'sats' ? formatZapAmount(value) : formatEnteredUsd(value);

function shownAmount(entered: number | string, currency: Currency): string {
  const value = enteredNumber(entered);
  const counted = Number.isFinite(value) && value > 0 ? value : 0;
  if (currency === 'sats') return formatNumber(Math.round(counted));
  return counted > 0 ? formatEnteredUsd(counted) : '$0';
}
