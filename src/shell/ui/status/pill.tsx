'use no memo';

import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** A badge: a role, a count, a state. */
export function Pill({ className, ...props }: ComponentProps<'span'>) {
  return <span className={cn('pill', className)} {...props} />;
}
