import { Bell, BellOff, CheckCheck, Hash, Link as LinkIcon } from 'lucide-react';
import type { RefObject } from 'react';
import { useNotificationLevels } from '#src/accounts/lists/use-notification-levels.ts';
import { copyText } from '#src/core/media/clipboard.ts';
import { COMMUNITY_ROOM_PREFIX, tavrineChannelLevelKey, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/dropdown-menu.tsx';
import { toast } from '#src/shell/ui/toast.ts';
import { NotifLevelMenu } from '#src/chat/timeline/panels/moderation/notif-level-menu.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import type { ArrangingControls } from '../channels/arrange/channel-arranging.tsx';
import { useCommunityUnread } from '../state/unread-context.ts';
import { ChannelStaffItems } from './channel-staff-items.tsx';

const MESSAGES = messageDescriptorMap({
  markAsRead: { id: 'channelSidebar.markAsRead', defaultMessage: 'Mark as read' },
  mute: { id: 'tavrinePage.menu.muteChannel', defaultMessage: 'Mute channel' },
  unmute: { id: 'tavrinePage.menu.unmuteChannel', defaultMessage: 'Unmute channel' },
  notifications: { id: 'tavrinePage.channelRow.notifications', defaultMessage: 'Channel notifications' },
  copyId: { id: 'ostrel.copyChannelId', defaultMessage: 'Copy channel ID' },
  copyFailed: { id: 'ostrel.copyFailed', defaultMessage: "Couldn't copy to clipboard" },
});

export interface ChannelMenuItemsProps {
  readonly channel: CommunityChannel;
  /** Empty where the channel's place can't be changed. */
  readonly arranging: RefObject<ArrangingControls | null>;
}

/** What a right click on a channel offers. */
export function ChannelMenuItems({ arranging, channel }: ChannelMenuItemsProps) {
  const { idHex } = channel;
  const { formatMessage } = useAppIntl();
  const { communityId, isDissolved } = useCommunityPage();
  const { byChannel, markRead } = useCommunityUnread();
  const { isCommunityMuted, isTavrineChannelMuted, toggleTavrineChannelMute } = useMutes();
  const { setLevel, tavrineChannelLevel } = useNotificationLevels();
  const place = [COMMUNITY_ROOM_PREFIX, communityId, idHex] as const;
  const isMuted = isTavrineChannelMuted(...place);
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
      <DropdownMenuSeparator />
      {/* A muted community mutes all its channels, and none of them can be heard alone. */}
      <DropdownMenuItem
        disabled={isCommunityMuted(tavrineChannelReadKey(communityId))}
        onSelect={() => toggleTavrineChannelMute(...place)}
      >
        {isMuted ? <Bell /> : <BellOff />}
        {formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
      </DropdownMenuItem>
      <NotifLevelMenu
        label={formatMessage(MESSAGES.notifications)}
        level={tavrineChannelLevel(...place)}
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
