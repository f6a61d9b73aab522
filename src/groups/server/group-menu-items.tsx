import { CheckCheck, Link } from 'lucide-react';
import { groupLevelKey } from '#src/accounts/lists/notification-levels.ts';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { NotifLevelMenu } from '#src/chat/timeline/panels/moderation/notif-level-menu.tsx';
import type { RelayGroup } from '../types.ts';

const MESSAGES = messageDescriptorMap({
  markAsRead: { id: 'channelSidebar.markAsRead', defaultMessage: 'Mark as read' },
  notifications: { id: 'channelSidebar.notifications', defaultMessage: 'Notifications' },
  copyLink: { id: 'channelSidebar.copyChannelLink', defaultMessage: 'Copy channel link' },
  copyFailed: { id: 'ostrel.copyFailed', defaultMessage: "Couldn't copy to clipboard" },
});

export interface GroupMenuItemsProps {
  readonly group: RelayGroup;
  /** Undefined when nothing is unread. */
  readonly onMarkRead: (() => void) | undefined;
}

/** The context menu of a server's channel. */
export function GroupMenuItems({ group: { id, relay }, onMarkRead }: GroupMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const { channelLevel, setLevel } = useNotificationLevels();
  const copyLink = () =>
    copyText(buildShareUrl({ kind: 'nip29', relayUrl: relay, groupId: id })).then(
      () => void toast({ title: formatMessage(COMMON_MESSAGES.copied) }),
      () => void toastFailure(formatMessage(MESSAGES.copyFailed), undefined),
    );
  return (
    <>
      <DropdownMenuItem disabled={!onMarkRead} onSelect={onMarkRead}>
        <CheckCheck />
        {formatMessage(MESSAGES.markAsRead)}
      </DropdownMenuItem>
      <NotifLevelMenu
        label={formatMessage(MESSAGES.notifications)}
        level={channelLevel(relay, id)}
        onChange={(level) => setLevel(groupLevelKey(relay, id), level)}
      />
      <DropdownMenuItem onSelect={() => void copyLink()}>
        <Link />
        {formatMessage(MESSAGES.copyLink)}
      </DropdownMenuItem>
    </>
  );
}
