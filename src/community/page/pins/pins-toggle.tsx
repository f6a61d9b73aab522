import { Pin } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForum } from '#src/community/view/forum-channels.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';

const MESSAGES = messageDescriptorMap({
  pins: { id: 'tavrinePage.header.pins', defaultMessage: 'Pinned messages' },
  show: { id: 'tavrinePage.header.showPins', defaultMessage: 'Show pinned messages' },
  hide: { id: 'tavrinePage.header.hidePins', defaultMessage: 'Hide pinned messages' },
});

/** The button in the header on wide screens. */
export function PinsButton() {
  const { formatMessage } = useAppIntl();
  const toggle = usePinsToggle();
  if (!useIsDesktop() || !toggle) return null;
  const { isOpen, ...button } = toggle;
  return <ChatHeaderIconButton icon={Pin} pressed={isOpen} tooltip={formatMessage(MESSAGES.pins)} {...button} />;
}

/** The menu item on narrow screens. */
export function PinsMenuItem() {
  const toggle = usePinsToggle();
  if (useIsDesktop() || !toggle) return null;
  return (
    <DropdownMenuItem onSelect={toggle.onClick}>
      <Pin aria-hidden />
      {toggle.label}
    </DropdownMenuItem>
  );
}

/** `undefined` if there are no pins. */
function usePinsToggle() {
  const { formatMessage } = useAppIntl();
  const { channel } = useCommunityPage();
  const state = useChannelTools();
  if (!state?.[0].hasPins || isForum(channel)) return undefined;
  const [{ arePinsOpen: isOpen = false }, setTools] = state;
  return {
    isOpen,
    label: formatMessage(isOpen ? MESSAGES.hide : MESSAGES.show),
    onClick: () => setTools((tools) => ({ ...tools, arePinsOpen: !isOpen })),
  };
}
