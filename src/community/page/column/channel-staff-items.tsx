import { ArrowDown, ArrowUp, Layers, Move, Pencil, Plus, Shield, Trash2 } from 'lucide-react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { TOPIC_TEXTS } from '#src/community/features/topics/topic-messages.ts';
import { foldableChannelIds } from '#src/community/sync/channels/channel-categories.ts';
import { isTopic } from '#src/community/view/channel/is-topic.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { CategorySubmenu } from '../channels/category-submenu.tsx';
import type { ChannelMenuItemsProps } from './channel-menu-items.tsx';

const MESSAGES = messageDescriptorMap({
  permissions: { id: 'channelPermissions.title', defaultMessage: 'Permissions' },
  move: { id: 'tavrinePage.channelRow.move', defaultMessage: 'Move' },
  moveUp: { id: 'channelCategoryHeading.moveUp', defaultMessage: 'Move up' },
  moveDown: { id: 'channelCategoryHeading.moveDown', defaultMessage: 'Move down' },
  rename: { id: 'ostrel.renameChannel', defaultMessage: 'Rename channel' },
  create: { id: 'tavrinePage.communityMenu.createChannel', defaultMessage: 'Create channel' },
  delete: { id: 'ostrel.deleteChannel', defaultMessage: 'Delete channel' },
});

/** The menu items for members who manage roles or channels. */
export function ChannelStaffItems({ arranging, channel }: ChannelMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const { can, control } = useCommunityPage();
  const open = useOpenPageDialog();
  const { idHex, name } = channel;
  const hasPermissions = can.manageRoles && control?.rankedRoster;
  if (!hasPermissions && !can.manageChannels) return null;
  return (
    <>
      <DropdownMenuSeparator />
      {hasPermissions && (
        <DropdownMenuItem onSelect={() => open({ kind: 'permissions', scope: { kind: 'channel', idHex, name } })}>
          <Shield />
          {formatMessage(MESSAGES.permissions)}
        </DropdownMenuItem>
      )}
      {can.manageChannels && <ManageItems {...{ arranging, channel }} />}
    </>
  );
}

function ManageItems({ arranging, channel }: ChannelMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const { channels, communityId } = useCommunityPage();
  const open = useOpenPageDialog();
  const { isTavrineChannelMuted } = useMutes();
  // Muted channels can be listed separately, where their order has no meaning.
  const apart = foldableChannelIds(
    channels.filter(({ idHex }) => idHex !== MAIN_CHANNEL_ID),
    ({ idHex }) => isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, communityId, idHex),
  );
  return (
    <>
      {!apart.has(channel.idHex) && <PlaceItems {...{ arranging, channel }} />}
      <CategorySubmenu channel={channel} />
      <DropdownMenuSeparator />
      {isTopic(channel) && (
        <DropdownMenuItem onSelect={() => open({ kind: 'topic', topicId: channel.idHex })}>
          <Layers />
          {formatMessage(TOPIC_TEXTS.edit)}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem onSelect={() => open({ kind: 'renameChannel', channel })}>
        <Pencil />
        {formatMessage(MESSAGES.rename)}
      </DropdownMenuItem>
      <DropdownMenuItem onSelect={() => open({ kind: 'newChannel' })}>
        <Plus />
        {formatMessage(MESSAGES.create)}
      </DropdownMenuItem>
      <DropdownMenuItem
        destructive
        disabled={channels.length <= 1 || channel.idHex === MAIN_CHANNEL_ID}
        onSelect={() => open({ kind: 'deleteChannel', channel })}
      >
        <Trash2 />
        {formatMessage(MESSAGES.delete)}
      </DropdownMenuItem>
    </>
  );
}

function PlaceItems({ arranging, channel: { idHex } }: ChannelMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const isTouched = useIsCoarsePointer();
  return (
    <>
      {isTouched && (
        <DropdownMenuItem onSelect={() => arranging.current?.arm(idHex)}>
          <Move />
          {formatMessage(MESSAGES.move)}
        </DropdownMenuItem>
      )}
      <DropdownMenuItem aria-keyshortcuts="Alt+Shift+ArrowUp" onSelect={() => arranging.current?.step(idHex, -1)}>
        <ArrowUp />
        {formatMessage(MESSAGES.moveUp)}
        <kbd className="ms-auto text-xs text-muted-foreground touch:hidden">Alt ⇧ ↑</kbd>
      </DropdownMenuItem>
      <DropdownMenuItem aria-keyshortcuts="Alt+Shift+ArrowDown" onSelect={() => arranging.current?.step(idHex, 1)}>
        <ArrowDown />
        {formatMessage(MESSAGES.moveDown)}
        <kbd className="ms-auto text-xs text-muted-foreground touch:hidden">Alt ⇧ ↓</kbd>
      </DropdownMenuItem>
    </>
  );
}
