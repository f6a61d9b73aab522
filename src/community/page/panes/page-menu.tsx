import { Bell, BellOff, UserRoundPlus } from 'lucide-react';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '#src/shell/ui/dropdown-menu.tsx';
import { ChatHeaderMenuItems } from '#src/chat/timeline/panels/header/chat-header-menu-items.tsx';
import { ChatHeaderMenuTrigger, keepFocusOnMenuClose } from '#src/chat/timeline/room/chat-header-menu.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/sync/view/page-dialogs.ts';
import { useChannelPanel } from '../channels/use-channel-panel.ts';
import { useMembersVisible } from '../members/member-side.tsx';
import { PauseMenuItems } from './pause-menu-items.tsx';

const MESSAGES = messageDescriptorMap({
  addMembers: { id: 'tavrinePage.menu.addMembers', defaultMessage: 'Add members' },
  invitePeople: { id: 'tavrinePage.communityMenu.invitePeople', defaultMessage: 'Invite people' },
  mute: { id: 'tavrinePage.menu.muteChannel', defaultMessage: 'Mute channel' },
  unmute: { id: 'tavrinePage.menu.unmuteChannel', defaultMessage: 'Unmute channel' },
});

/** What can be done where the reader is. */
export function PageMenu() {
  const { formatMessage } = useAppIntl();
  const { can, channel, communityId, isDissolved, me, view } = useCommunityPage();
  const open = useOpenPageDialog();
  const { updateConfig } = useAppContext();
  const membersVisible = useMembersVisible();
  const { addableRoles } = useChannelPanel(view === 'channel' ? channel : undefined);
  const { isTavrineChannelMuted, toggleTavrineChannelMute } = useMutes();
  const place = channel && ([COMMUNITY_ROOM_PREFIX, communityId, channel.idHex] as const);
  const isMuted = place !== undefined && isTavrineChannelMuted(...place);
  return (
    <DropdownMenu>
      <ChatHeaderMenuTrigger />
      <DropdownMenuContent align="end" className="w-56" onCloseAutoFocus={keepFocusOnMenuClose}>
        <ChatHeaderMenuItems
          membersVisible={membersVisible}
          onToggleMembers={() => updateConfig((config) => ({ ...config, memberListVisible: !membersVisible }))}
          onMembers={() => open({ kind: 'members' })}
        />
        {channel && addableRoles.length > 0 && !isDissolved && (
          <DropdownMenuItem onSelect={() => open({ kind: 'addChannelMembers', channel })}>
            <UserRoundPlus />
            {formatMessage(MESSAGES.addMembers)}
          </DropdownMenuItem>
        )}
        {me && !isDissolved && (
          <DropdownMenuItem onSelect={() => open({ kind: 'invite' })}>
            <UserRoundPlus />
            {formatMessage(MESSAGES.invitePeople)}
          </DropdownMenuItem>
        )}
        {me && place && (
          <DropdownMenuItem onSelect={() => toggleTavrineChannelMute(...place)}>
            {isMuted ? <Bell /> : <BellOff />}
            {formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
          </DropdownMenuItem>
        )}
        {can.manageChannels && !isDissolved && <PauseMenuItems />}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
