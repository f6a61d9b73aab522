import { ListChecks } from 'lucide-react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForumView, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { useMessageTools } from '#src/community/view/message-tools.ts';

const SELECT = messageDescriptor({ id: 'topics.selectMessages', defaultMessage: 'Select messages' });

/** The header's button, on large screens only. */
export function ChooseButton() {
  const { formatMessage } = useAppIntl();
  const choice = useChoice();
  if (!useIsDesktop() || !choice) return null;
  return (
    <ChatHeaderIconButton
      icon={ListChecks}
      label={formatMessage(SELECT)}
      pressed={choice.isChoosing}
      onClick={choice.toggle}
    />
  );
}

/** The same action in the header's menu, on small screens. */
export function ChooseMenuItem() {
  const { formatMessage } = useAppIntl();
  const choice = useChoice();
  if (useIsDesktop() || !choice) return null;
  return (
    <DropdownMenuItem onSelect={choice.toggle}>
      <ListChecks aria-hidden />
      {formatMessage(SELECT)}
    </DropdownMenuItem>
  );
}

/** `undefined` where there are no messages to select. */
function useChoice() {
  const { channel, me, view } = useCommunityPage();
  const forumAsChat = useForumAsChat();
  const { choose, chosen } = useMessageTools();
  if (!me || !choose || (view !== 'channel' && view !== 'all')) return undefined;
  // A forum lists posts instead of chat messages. Comments can be selected through their menus.
  if (view === 'channel' && channel && isForumView(channel, forumAsChat)) return undefined;
  const isChoosing = chosen !== undefined;
  return { isChoosing, toggle: () => choose(isChoosing ? undefined : new Map()) };
}
