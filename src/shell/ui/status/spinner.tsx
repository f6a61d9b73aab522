import { LoaderCircle } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** For a wait inside a control or of a whole page. Show it late, with `useDelayedFlag`. */
export function Spinner({ className, ...props }: ComponentProps<typeof LoaderCircle>) {
  return <LoaderCircle aria-hidden className={cn('animate-spin', className)} {...props} />;
}
