'use no memo';

import type { ReactNode } from 'react';
import { cn } from '../cn.ts';

export interface EmptyStateProps {
  readonly icon: ReactNode;
  /** One sentence that explains why there is nothing here. */
  readonly children: ReactNode;
  /** At most one button. */
  readonly action?: ReactNode;
  readonly className?: string;
}

export function EmptyState({ icon, children, action, className }: EmptyStateProps) {
  return (
    <div className={cn('m-auto grid max-w-80 justify-items-center gap-3 px-3 py-6 text-center', className)}>
      <span aria-hidden className="text-muted-foreground [&>.lucide]:size-6">
        {icon}
      </span>
      <p className="text-balance text-muted-foreground">{children}</p>
      {action}
    </div>
  );
}
