'use no memo';

import type { KeyboardEvent } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

export interface SelectionCheckboxProps {
  readonly label: string;
  readonly isSelected: boolean;
}

/** Shown on a message while several are being selected. `ChoosingGestures` handles its clicks. */
export function SelectionCheckbox({ label, isSelected }: SelectionCheckboxProps) {
  const press = (event: KeyboardEvent<HTMLButtonElement>) => {
    if (event.key !== ' ' && event.key !== 'Enter') return;
    event.preventDefault();
    event.currentTarget.click();
  };
  return (
    <button
      type="button"
      role="checkbox"
      aria-checked={isSelected}
      aria-label={label}
      onKeyDown={press}
      className={cn(
        'me-3 mt-2.5 grid size-5 flex-none place-items-center rounded-full border-[1.5px] text-xs font-semibold',
        isSelected ? 'border-primary bg-primary text-primary-foreground' : 'border-input',
      )}
    >
      {isSelected && '✓'}
    </button>
  );
}
