import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** Labels the field with the id `htmlFor`, or the one inside. */
export function Label({ className, children, ...props }: ComponentProps<'label'>) {
  return (
    <label className={cn('font-medium select-none', className)} {...props}>
      {children}
    </label>
  );
}
