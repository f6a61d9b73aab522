import { CheckCheck, Hash, Link as LinkIcon } from 'lucide-react';
import type { RefObject } from 'react';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMUNITY_ROOM_PREFIX, tavrineChannelLevelKey } from '#src/core/names/room-keys.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { NotifLevelMenu } from '#src/chat/timeline/panels/moderation/notif-level-menu.tsx';
import { FollowTopicItem } from '#src/community/features/topics/follow-topic-item.tsx';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { isTopic } from '#src/community/view/channel/is-topic.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ArrangingControls } from '../channels/dragging/channel-arranging.tsx';
import { MuteChannelItem } from '../channel/mute-channel-item.tsx';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { ChannelStaffItems } from './channel-staff-items.tsx';

const MESSAGES = messageDescriptorMap({
  markAsRead: { id: 'channelSidebar.markAsRead', defaultMessage: 'Mark as read' },
  notifications: { id: 'tavrinePage.channelRow.notifications', defaultMessage: 'Channel notifications' },
  copyId: { id: 'ostrel.copyChannelId', defaultMessage: 'Copy channel ID' },
  copyFailed: { id: 'ostrel.copyFailed', defaultMessage: "Couldn't copy to clipboard" },
});

export interface ChannelMenuItemsProps {
  readonly channel: CommunityChannel;
  /** `null` if the channel can't be moved. */
  readonly arranging: RefObject<ArrangingControls | null>;
}

/** The context menu of a channel. */
export function ChannelMenuItems({ arranging, channel }: ChannelMenuItemsProps) {
  const { idHex } = channel;
  const { formatMessage } = useAppIntl();
  const { communityId, isDissolved } = useCommunityPage();
  const { byChannel, markRead } = useCommunityUnread();
  const { setLevel, tavrineChannelLevel } = useNotificationLevels();
  const unread = byChannel.get(idHex);
  const copy = (text: string) =>
    copyText(text).then(
      () => void toast({ title: formatMessage(COMMON_MESSAGES.copied) }),
      () => void toast({ title: formatMessage(MESSAGES.copyFailed), variant: 'destructive' }),
    );
  return (
    <>
      <DropdownMenuItem disabled={!unread} onSelect={() => unread && markRead(idHex, unread.latest)}>
        <CheckCheck />
        {formatMessage(MESSAGES.markAsRead)}
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={() => void copy(buildShareUrl({ kind: 'tavrine', communityId, channelId: idHex }))}>
        <LinkIcon />
        {formatMessage(COMMON_MESSAGES.copyLink)}
      </DropdownMenuItem>
      {isTopic(channel) && <FollowTopicItem topicId={idHex} />}
      <DropdownMenuSeparator />
      <MuteChannelItem channelId={idHex} />
      <NotifLevelMenu
        label={formatMessage(MESSAGES.notifications)}
        level={tavrineChannelLevel(COMMUNITY_ROOM_PREFIX, communityId, idHex)}
        onChange={(level) => setLevel(tavrineChannelLevelKey(communityId, idHex), level)}
      />
      {!isDissolved && <ChannelStaffItems {...{ arranging, channel }} />}
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={() => void copy(idHex)}>
        <Hash />
        {formatMessage(MESSAGES.copyId)}
      </DropdownMenuItem>
    </>
  );
}
