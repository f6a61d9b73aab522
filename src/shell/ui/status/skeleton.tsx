'use no memo';

import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** A placeholder for loading content. It pulses for a while and then stops. */
export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div aria-hidden className={cn('skeleton', className)} {...props} />;
}
