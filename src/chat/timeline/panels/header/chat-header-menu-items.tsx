'use no memo';

import { Search, Users } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';

const MESSAGES = messageDescriptorMap({
  searchMessages: { id: 'chatHeader.searchMessages', defaultMessage: 'Search messages' },
  members: { id: 'chatHeader.members', defaultMessage: 'Members' },
  showMembers: { id: 'chatHeader.showMembers', defaultMessage: 'Show members' },
  hideMembers: { id: 'chatHeader.hideMembers', defaultMessage: 'Hide members' },
});

export interface ChatHeaderMenuItemsProps {
  /** Missing where nothing can be searched. */
  readonly onSearch?: (() => void) | undefined;
  /** Opens the members over the conversation. */
  readonly onMembers: () => void;
  /** Whether they stand beside it. */
  readonly membersVisible: boolean;
  readonly onToggleMembers: () => void;
}

/** What the header's menu begins with in every kind of chat. Wide windows have a button for the search. */
export function ChatHeaderMenuItems({
  onSearch,
  onMembers,
  membersVisible,
  onToggleMembers,
}: ChatHeaderMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const isDesktop = useIsDesktop();
  return (
    <>
      {!isDesktop && onSearch && (
        <DropdownMenuItem onSelect={onSearch}>
          <Search aria-hidden />
          {formatMessage(MESSAGES.searchMessages)}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem onSelect={isDesktop ? onToggleMembers : onMembers}>
        <Users aria-hidden />
        {formatMessage(isDesktop ? (membersVisible ? MESSAGES.hideMembers : MESSAGES.showMembers) : MESSAGES.members)}
      </DropdownMenuItem>
    </>
  );
}
