'use no memo';

import { ChevronDown } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MENU = { id: 'tavrinePage.communityMenu.label', defaultMessage: 'Community menu' };

export interface CommunityTitleProps {
  /** Whether the menu is open. */
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

/** The community's name, which opens its menu. */
export function CommunityTitle({ isOpen, onToggle }: CommunityTitleProps) {
  const { formatMessage } = useAppIntl();
  const { community, name } = useCommunityPage();
  if (!community) return name || '…';
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="flex h-11 w-full items-center gap-2.5 text-start"
    >
      <span className="truncate">{name || '…'}</span>
      <span className="sr-only">{formatMessage(MENU)}</span>
      <ChevronDown
        className={cn(
          'size-3.5 stroke-2 text-muted-foreground transition-transform duration-200',
          isOpen && 'rotate-180',
        )}
      />
    </button>
  );
}
