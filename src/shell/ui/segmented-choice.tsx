import { useId, type ReactNode } from 'react';
import { buttonClass } from './button.tsx';
import { cn } from './cn.ts';

export interface Segment<Value extends string> {
  readonly value: Value;
  readonly label: ReactNode;
}

export interface SegmentedChoiceProps<Value extends string> {
  /** Its name for readers. */
  readonly label: string;
  readonly options: readonly Segment<Value>[];
  /** None is chosen while it is no option. */
  readonly value: Value | undefined;
  readonly onChange: (value: Value) => void;
  /** For a choice that can be taken back, by another press on it. */
  readonly onClear?: () => void;
  readonly disabled?: boolean | undefined;
  readonly className?: string;
}

/** One of a few, all in sight. */
export function SegmentedChoice<Value extends string>(props: SegmentedChoiceProps<Value>) {
  const { className, disabled, label, onChange, onClear, options, value } = props;
  const name = useId();
  return (
    <div role="radiogroup" aria-label={label} className={cn('flex flex-wrap gap-1.5', className)}>
      {options.map((option) => (
        <label
          key={option.value}
          className={cn(
            buttonClass({ variant: option.value === value ? 'primary' : 'secondary', size: 'small' }),
            'h-auto! min-h-8 py-1 whitespace-normal has-focus-visible:ring-2',
            disabled && 'opacity-60',
          )}
        >
          <input
            type="radio"
            name={name}
            className="sr-only"
            checked={option.value === value}
            disabled={disabled}
            onChange={() => onChange(option.value)}
            onClick={option.value === value ? onClear : undefined}
          />
          {option.label}
        </label>
      ))}
    </div>
  );
}
