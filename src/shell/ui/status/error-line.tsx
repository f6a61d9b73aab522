import { CircleAlert } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../cn.ts';

/** Says what went wrong, next to the control that it concerns. Within a status region, it needs no own `role`. */
export const ErrorLine = ({ className, children, ...props }: ComponentProps<'span'>) => (
  <span role="alert" className={cn('flex gap-1.5 text-sm text-error', className)} {...props}>
    <CircleAlert aria-hidden className="mt-px size-4 stroke-2" />
    <span className="min-w-0 wrap-anywhere">{children}</span>
  </span>
);
