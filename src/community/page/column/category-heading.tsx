import { ChevronDown } from 'lucide-react';
import type { MouseEvent } from 'react';
import { cn } from '#src/shell/ui/cn.ts';

export interface CategoryHeadingProps {
  readonly name: string;
  readonly isFolded: boolean;
  readonly onToggle: () => void;
  readonly onContextMenu: ((event: MouseEvent) => void) | undefined;
}

export const CategoryHeading = ({ isFolded, name, onContextMenu, onToggle }: CategoryHeadingProps) => (
  <div className="column-wide pt-2">
    <button
      type="button"
      aria-expanded={!isFolded}
      onClick={onToggle}
      onContextMenu={onContextMenu}
      data-held-menu=""
      className="caps flex h-7 w-full items-center gap-1 pr-2 pl-1 text-start hover:text-foreground touch:h-11"
    >
      <ChevronDown
        aria-hidden
        className={cn('size-3.5 stroke-2 transition-transform duration-200', isFolded && '-rotate-90')}
      />
      <span className="truncate">{name}</span>
    </button>
  </div>
);
