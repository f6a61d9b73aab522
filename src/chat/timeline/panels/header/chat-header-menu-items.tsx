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
  /** Undefined if there is nothing to search. */
  readonly onSearch?: (() => void) | undefined;
  /** Opens the member list over the conversation. */
  readonly onMembers: () => void;
  /** Whether the member list is shown beside the conversation. */
  readonly membersVisible: boolean;
  readonly onToggleMembers: () => void;
}

/** The first items of the header's menu in every kind of chat. Wide windows have a separate search button. */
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
