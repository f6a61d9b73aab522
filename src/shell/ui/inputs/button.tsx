'use no memo';

import type { ComponentProps, MouseEvent, ReactNode } from 'react';
import { useDelayedFlag } from '../../gestures/use-delayed-flag.ts';
import { cn } from '../cn.ts';
import { Spinner } from '../status/spinner.tsx';

export type ButtonVariant = 'primary' | 'secondary' | 'outline' | 'ghost' | 'destructive';
export type ButtonSize = 'small' | 'normal' | 'large';

const VARIANTS: Readonly<Record<ButtonVariant, string>> = {
  primary: 'btn-primary',
  secondary: '',
  outline: 'btn-outline frame',
  ghost: 'btn-ghost',
  destructive: 'btn-destructive hatch',
};
const SIZES: Readonly<Record<ButtonSize, string>> = { small: 'btn-small', normal: '', large: 'btn-large' };

export interface ButtonLook {
  /** Use one primary button per screen; the others are secondary. */
  readonly variant?: ButtonVariant;
  readonly size?: ButtonSize;
}

/** The classes of a button, for links. */
export const buttonClass = ({ variant = 'secondary', size = 'normal' }: ButtonLook = {}): string =>
  cn('btn cut', VARIANTS[variant], SIZES[size]);

export interface ButtonProps extends ButtonLook, ComponentProps<'button'> {
  readonly icon?: ReactNode;
  /** The action is running. The button keeps its position, text and focus but ignores presses. */
  readonly busy?: boolean;
}

/** Placed in the margin before the text, so that the button's width doesn't change. */
const SpinnerBeside = () => (
  <span className="relative -me-2 h-2.5 w-0">
    <Spinner className="absolute end-1 size-2.5 stroke-3 in-[.btn-small]:size-2" />
  </span>
);

export function Button({ variant, size, icon, busy, className, onClick, children, ...props }: ButtonProps) {
  const waiting = useDelayedFlag(busy === true);
  // The second click of a double click can arrive before `busy` has been updated.
  const isTaken = (clicks: number) => busy || (busy === false && clicks > 1);
  const press = (event: MouseEvent<HTMLButtonElement>) =>
    isTaken(event.detail) ? event.preventDefault() : onClick?.(event);
  return (
    <button
      type="button"
      {...props}
      aria-busy={busy || undefined}
      aria-disabled={busy || props['aria-disabled']}
      className={cn(buttonClass({ variant, size }), busy !== undefined && !icon && 'btn-waits', className)}
      onClick={press}
    >
      {waiting ? icon ? <Spinner className="size-4" /> : <SpinnerBeside /> : icon}
      {children}
    </button>
  );
}
