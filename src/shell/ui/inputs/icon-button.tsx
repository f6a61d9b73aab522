'use no memo';

import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

export interface IconButtonProps extends ComponentProps<'button'> {
  /** The accessible name and the tooltip. */
  readonly label: string;
}

export function IconButton({ label, className, ...props }: IconButtonProps) {
  return <button type="button" aria-label={label} data-tip={label} className={cn('icon-btn', className)} {...props} />;
}
