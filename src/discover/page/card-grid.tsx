import type { ReactNode } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';

interface CardGridProps {
  readonly of: 'communities' | 'themes';
  readonly children: ReactNode;
}

/** As many columns as fit. All cards have the same height, so that none of them moves the others. */
export const CardGrid = ({ children, of }: CardGridProps) => (
  <div
    ref={keepFocusInList}
    className={cn(
      'grid grid-cols-[repeat(auto-fill,minmax(min(17rem,100%),1fr))] gap-3 sm:gap-4',
      of === 'themes' ? 'auto-rows-52' : 'auto-rows-78 touch:auto-rows-84',
    )}
  >
    {children}
  </div>
);
