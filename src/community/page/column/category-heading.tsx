'use no memo';

import { ChevronDown } from 'lucide-react';
import type { MouseEvent } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';

const UNREAD = { id: 'channelCategoryHeading.unread', defaultMessage: 'Unread' };

export interface CategoryHeadingProps {
  readonly name: string;
  readonly isFolded: boolean;
  /** Marks the heading while it is folded. */
  readonly hasUnread?: boolean | undefined;
  readonly onToggle: () => void;
  readonly onContextMenu: ((event: MouseEvent) => void) | undefined;
}

export function CategoryHeading({ hasUnread = false, isFolded, name, onContextMenu, onToggle }: CategoryHeadingProps) {
  const { formatMessage } = useAppIntl();
  return (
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
        <span className="flex-1 truncate">{name}</span>
        {isFolded && hasUnread && <UnreadDot label={formatMessage(UNREAD)} />}
      </button>
    </div>
  );
}
