import { FolderInput, Pencil, Plus, Shield, Trash2 } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '#src/shell/ui/dropdown-menu.tsx';
import { toast } from '#src/shell/ui/toast.ts';
import { setChannelCategory } from '#src/community/admin/channels/file-channels.ts';
import { sortedCategories } from '#src/community/admin/roles/ranked/plan-categories.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { categoryKey, distinctCategoryNames } from '#src/community/sync/channels/channel-categories.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/sync/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  permissions: { id: 'channelPermissions.title', defaultMessage: 'Permissions' },
  moveToCategory: { id: 'tavrinePage.channelRow.moveToCategory', defaultMessage: 'Move to category' },
  newCategory: { id: 'tavrinePage.channelRow.newCategory', defaultMessage: 'New category…' },
  removeFromCategory: { id: 'tavrinePage.channelRow.removeFromCategory', defaultMessage: 'Remove from category' },
  moveFailed: { id: 'tavrinePage.channel.moveFailed', defaultMessage: "Couldn't move the channel" },
  rename: { id: 'ostrel.renameChannel', defaultMessage: 'Rename channel' },
  create: { id: 'tavrinePage.communityMenu.createChannel', defaultMessage: 'Create channel' },
  delete: { id: 'ostrel.deleteChannel', defaultMessage: 'Delete channel' },
});

/** What those can do with a channel who manage roles, or the channels. */
export function ChannelStaffItems({ channel }: { readonly channel: CommunityChannel }) {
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
      {can.manageChannels && <ManageItems channel={channel} />}
    </>
  );
}

function ManageItems({ channel }: { readonly channel: CommunityChannel }) {
  const { formatMessage } = useAppIntl();
  const { channels, community, control } = useCommunityPage();
  const open = useOpenPageDialog();
  const { mutateAsync: file } = useCommunityChange(community, setChannelCategory);
  const { idHex } = channel;
  const categories = control?.rankedRoster
    ? sortedCategories(control).map(({ idHex: id, name }) => name || id.slice(0, 8))
    : distinctCategoryNames(channels, ({ category }) => category);
  const own = categoryKey(channel.category ?? '');
  const move = (category?: string) =>
    void file({ channelIdHex: idHex, category }).catch((error: unknown) =>
      toast({
        title: formatMessage(MESSAGES.moveFailed),
        description: error instanceof Error ? error.message : undefined,
        variant: 'destructive',
      }),
    );
  return (
    <>
      <DropdownMenuSub>
        <DropdownMenuSubTrigger>
          <FolderInput aria-hidden />
          {formatMessage(MESSAGES.moveToCategory)}
        </DropdownMenuSubTrigger>
        <DropdownMenuSubContent className="w-52">
          {categories.map((name) => (
            <DropdownMenuItem key={name} disabled={categoryKey(name) === own} onSelect={() => move(name)}>
              <span className="truncate">{name}</span>
            </DropdownMenuItem>
          ))}
          {categories.length > 0 && <DropdownMenuSeparator />}
          <DropdownMenuItem onSelect={() => open({ kind: 'nameCategory', name: '', channelIds: [idHex] })}>
            {formatMessage(MESSAGES.newCategory)}
          </DropdownMenuItem>
          {channel.category && (
            <DropdownMenuItem onSelect={() => move()}>{formatMessage(MESSAGES.removeFromCategory)}</DropdownMenuItem>
          )}
        </DropdownMenuSubContent>
      </DropdownMenuSub>
      <DropdownMenuSeparator />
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
        disabled={channels.length <= 1}
        onSelect={() => open({ kind: 'deleteChannel', channel })}
      >
        <Trash2 />
        {formatMessage(MESSAGES.delete)}
      </DropdownMenuItem>
    </>
  );
}
