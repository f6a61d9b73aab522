import { Bell, BellOff } from 'lucide-react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMUNITY_ROOM_PREFIX, tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  mute: { id: 'tavrinePage.menu.muteChannel', defaultMessage: 'Mute channel' },
  unmute: { id: 'tavrinePage.menu.unmuteChannel', defaultMessage: 'Unmute channel' },
});

/** Muting a community mutes all its channels; they can't be unmuted individually. */
export function MuteChannelItem({ channelId }: { readonly channelId: ChannelId }) {
  const { formatMessage } = useAppIntl();
  const { communityId } = useCommunityPage();
  const { isCommunityMuted, isTavrineChannelMuted, toggleTavrineChannelMute } = useMutes();
  const place = [COMMUNITY_ROOM_PREFIX, communityId, channelId] as const;
  const isMuted = isTavrineChannelMuted(...place);
  return (
    <DropdownMenuItem
      disabled={isCommunityMuted(tavrineChannelReadKey(communityId))}
      onSelect={() => toggleTavrineChannelMute(...place)}
    >
      {isMuted ? <Bell /> : <BellOff />}
      {formatMessage(isMuted ? MESSAGES.unmute : MESSAGES.mute)}
    </DropdownMenuItem>
  );
}
