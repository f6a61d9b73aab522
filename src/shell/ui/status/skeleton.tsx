import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** Keeps the place of what loads: it pulses for a while and then rests. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div aria-hidden className={cn('skeleton', className)} {...props} />;
}
