import { Minus, Plus } from 'lucide-react';
import { useState, type KeyboardEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';

const MESSAGES = messageDescriptorMap({
  less: { id: 'numberStepper.less', defaultMessage: 'Less' },
  more: { id: 'numberStepper.more', defaultMessage: 'More' },
});

export interface NumberStepperProps {
  readonly id: string;
  readonly value: number;
  readonly min?: number;
  readonly max: number;
  readonly step?: number;
  readonly disabled?: boolean;
  readonly onChange: (value: number) => void;
}

/** An integer field with buttons for steps. Typed values are applied on blur or Enter. */
export function NumberStepper({ disabled, id, max, min = 0, onChange, step = 1, value }: NumberStepperProps) {
  const { formatMessage } = useAppIntl();
  const [typed, setTyped] = useState<string>();
  const current = typed ? Number(typed) : value;
  const set = (next: number) => {
    setTyped(undefined);
    const clamped = Math.min(max, Math.max(min, next));
    if (clamped !== value) onChange(clamped);
  };
  const commit = () => set(current);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Enter') commit();
    const direction = event.key === 'ArrowUp' ? 1 : event.key === 'ArrowDown' ? -1 : 0;
    if (direction === 0) return;
    event.preventDefault();
    set(current + direction * step);
  };
  return (
    <div className="flex items-center gap-1">
      <IconButton
        label={formatMessage(MESSAGES.less)}
        tabIndex={-1}
        disabled={disabled || value <= min}
        onClick={() => set(current - step)}
      >
        <Minus className="size-4" />
      </IconButton>
      <Input
        id={id}
        inputMode="numeric"
        className="text-center tabular-nums"
        style={{ width: `calc(${Math.max(2, String(max).length)}ch + 1.75rem)` }}
        value={typed ?? String(value)}
        disabled={disabled}
        onChange={(event) => setTyped(event.currentTarget.value.replace(/\D/g, ''))}
        onBlur={commit}
        onKeyDown={onKeyDown}
      />
      <IconButton
        label={formatMessage(MESSAGES.more)}
        tabIndex={-1}
        disabled={disabled || value >= max}
        onClick={() => set(current + step)}
      >
        <Plus className="size-4" />
      </IconButton>
    </div>
  );
}
