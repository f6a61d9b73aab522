'use no memo';

import { LoaderCircle } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** Indicates waiting in a control or on a page. Show it with a delay, using `useDelayedFlag`. */
export function Spinner({ className, ...props }: ComponentProps<typeof LoaderCircle>) {
  return <LoaderCircle aria-hidden className={cn('animate-spin', className)} {...props} />;
}
