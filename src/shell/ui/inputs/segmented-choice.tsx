import { useId, type ReactNode } from 'react';
import { cn } from '../cn.ts';
import { RadioButton } from './radio-button.tsx';

export interface Segment<Value extends string> {
  readonly value: Value;
  readonly label: ReactNode;
  readonly disabled?: boolean;
  /** The default option, which isn't highlighted when selected. */
  readonly isQuiet?: boolean;
}

export interface SegmentedChoiceProps<Value extends string> {
  /** The accessible name. */
  readonly label: string;
  readonly options: readonly Segment<Value>[];
  /** If no option has this value, none is selected. */
  readonly value: Value | undefined;
  readonly onChange: (value: Value) => void;
  /** If set, pressing the selected option again deselects it. */
  readonly onClear?: () => void;
  readonly disabled?: boolean | undefined;
  readonly className?: string;
}

/** A choice between a few options, all of them visible. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  const { className, disabled = false, label, onChange, onClear, options, value } = props;
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={cn('flex flex-wrap gap-1.5', className)}>
      {options.map((option) => {
        const isChosen = option.value === value;
        return (
          <RadioButton
            key={option.value}
            name={name}
            variant={isChosen && !option.isQuiet ? 'primary' : 'secondary'}
            size="small"
            className={cn(
              'h-auto! min-h-8 touch:min-h-11 py-1 whitespace-normal has-disabled:opacity-60',
              !isChosen && 'text-muted-foreground hover:text-foreground',
              isChosen && option.isQuiet && 'bg-wash-3',
            )}
            checked={isChosen}
            disabled={disabled || option.disabled}
            onChange={() => onChange(option.value)}
            onClick={isChosen ? onClear : undefined}
          >
            {option.label}
          </RadioButton>
        );
      })}
    </div>
  );
}
