'use no memo';

import { cn } from '../cn.ts';

export interface UnreadDotProps {
  /** The meaning for screen readers, such as "Unread messages". */
  readonly label: string;
  readonly className?: string;
}

export const UnreadDot = ({ label, className }: UnreadDotProps) => (
  <span className={cn('size-2 flex-none rounded-full bg-ring', className)}>
    <span className="sr-only">{label}</span>
  </span>
);
