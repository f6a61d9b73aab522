import { CheckCheck, ChevronDown, SlidersVertical, type LucideIcon } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { PANE_HEADINGS } from '../panes/pane-headings.ts';
import { usePageParts } from '../panes/page-parts.ts';
import { useCommunityUnread } from '../state/unread-context.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'tavrinePage.communityMenu.label', defaultMessage: 'Community menu' },
  markAllRead: { id: 'tavrinePage.communityMenu.markAllRead', defaultMessage: 'Mark all as read' },
});

export interface CommunityMenuItem {
  readonly icon: LucideIcon;
  readonly text: string;
  readonly run: () => void;
}

/** What the member can do with the community as a whole, now. */
export function useCommunityMenuItems(): readonly CommunityMenuItem[] {
  const { formatMessage } = useAppIntl();
  const { openPane } = useCommunityPage();
  const { panes } = usePageParts();
  const { byChannel, markAllRead } = useCommunityUnread();
  const items: CommunityMenuItem[] = [];
  if (byChannel.size > 0) {
    items.push({ icon: CheckCheck, text: formatMessage(MESSAGES.markAllRead), run: markAllRead });
  }
  if (panes.settings) {
    items.push({
      icon: SlidersVertical,
      text: formatMessage(PANE_HEADINGS.settings),
      run: () => openPane('settings'),
    });
  }
  return items;
}

export interface CommunityTitleProps {
  readonly hasMenu: boolean;
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

export function CommunityTitle({ hasMenu, isOpen, onToggle }: CommunityTitleProps) {
  const { formatMessage } = useAppIntl();
  const name = useCommunityPage().name || '…';
  if (!hasMenu) return name;
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="flex h-12 w-full items-center gap-1 text-start"
    >
      <span className="truncate">{name}</span>
      <span className="sr-only">{formatMessage(MESSAGES.label)}</span>
      <ChevronDown
        className={cn(
          'size-3.5 stroke-2 text-muted-foreground transition-transform duration-200',
          isOpen && 'rotate-180',
        )}
      />
    </button>
  );
}

export interface CommunityMenuProps {
  readonly items: readonly CommunityMenuItem[];
  readonly onClose: () => void;
}

/** Unfolds below the name. */
export const CommunityMenu = ({ items, onClose }: CommunityMenuProps) => (
  <div className="column-wide border-b border-line px-2 py-1">
    {items.map(({ icon: Icon, run, text }) => (
      <button
        key={text}
        type="button"
        className="menu-row cut hover:bg-wash-2 touch:min-h-11"
        onClick={() => {
          run();
          onClose();
        }}
      >
        <Icon aria-hidden />
        {text}
      </button>
    ))}
  </div>
);
