'use no memo';

import { Button, type ButtonProps } from '../inputs/button.tsx';
import { cn } from '../cn.ts';

export interface ToastActionProps extends ButtonProps {
  /** Describes in full what the short label means. */
  readonly altText: string;
}

/** The button of a toast. Pressing it also closes the toast. */
export function ToastAction({ altText, className, ...props }: ToastActionProps) {
  return <Button size="small" aria-description={altText} className={cn('mt-2', className)} {...props} />;
}
