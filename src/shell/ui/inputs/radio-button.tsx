import type { ComponentProps } from 'react';
import { buttonClass, type ButtonLook } from './button.tsx';
import { cn } from '../cn.ts';

export interface RadioButtonProps extends ButtonLook, Omit<ComponentProps<'input'>, 'size' | 'type'> {
  readonly checked: boolean;
}

/** A radio input that looks like a button. */
export function RadioButton({ checked, children, className, size, variant, ...props }: RadioButtonProps) {
  const look = buttonClass({ variant: variant ?? (checked ? 'primary' : 'secondary'), size });
  return (
    <label className={cn(look, 'has-focus-visible:outline-2 has-focus-visible:-outline-offset-3', className)}>
      <input
        type="radio"
        className="absolute inset-0 size-full cursor-[inherit] opacity-0"
        checked={checked}
        {...props}
      />
      {children}
    </label>
  );
}
