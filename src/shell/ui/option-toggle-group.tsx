import * as ToggleGroup from 'radix-ui/toggle-group';
import type { ReactNode } from 'react';
import { cn } from './cn.ts';

export interface ToggleOption<Value extends string> {
  readonly value: Value;
  readonly label: ReactNode;
  readonly disabled?: boolean;
  /** Chosen, it says nothing of interest, so it doesn't stand out. */
  readonly isQuiet?: boolean;
}

export interface OptionToggleGroupProps<Value extends string> {
  readonly value: Value | undefined;
  readonly options: readonly ToggleOption<Value>[];
  readonly onChange: (value: Value) => void;
  /** Its name for readers. */
  readonly label: string;
  readonly disabled?: boolean;
  readonly className?: string;
}

/** A row of buttons of which one is pressed. */
export const OptionToggleGroup = <Value extends string>({
  className,
  disabled = false,
  label,
  onChange,
  options,
  value,
}: OptionToggleGroupProps<Value>) => (
  <ToggleGroup.Root
    type="single"
    value={value ?? ''}
    disabled={disabled}
    aria-label={label}
    className={cn('flex flex-wrap gap-1', className)}
    // A press on the chosen one would leave none.
    onValueChange={(next) => next && onChange(next as Value)}
  >
    {options.map((option) => (
      <ToggleGroup.Item
        key={option.value}
        value={option.value}
        disabled={option.disabled}
        className={cn(
          'flex h-8 min-w-0 items-center rounded-sm bg-wash px-2.5 text-sm text-muted-foreground hover:text-foreground disabled:opacity-50 touch:h-11',
          option.isQuiet
            ? 'data-[state=on]:bg-wash-3 data-[state=on]:text-foreground'
            : 'data-[state=on]:bg-primary data-[state=on]:text-primary-foreground',
        )}
      >
        {option.label}
      </ToggleGroup.Item>
    ))}
  </ToggleGroup.Root>
);
