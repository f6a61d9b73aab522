'use no memo';

import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** A small badge for a role, count or state. */
export function Pill({ className, ...props }: ComponentProps<'span'>) {
  return <span className={cn('pill', className)} {...props} />;
}
