import { ArrowDown, ArrowUp, FolderMinus, Pencil, Shield, Trash2 } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { categoryKey } from '#src/community/sync/channels/channel-categories.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useFileChannels } from '../channels/use-file-channels.ts';
import type { ListedCategory } from './plan-channel-groups.ts';

const MESSAGES = messageDescriptorMap({
  rename: { id: 'channelCategoryHeading.rename', defaultMessage: 'Rename category' },
  ungroup: { id: 'channelCategoryHeading.ungroup', defaultMessage: 'Ungroup channels' },
  moveUp: { id: 'channelCategoryHeading.moveUp', defaultMessage: 'Move up' },
  moveDown: { id: 'channelCategoryHeading.moveDown', defaultMessage: 'Move down' },
  permissions: { id: 'channelPermissions.title', defaultMessage: 'Permissions' },
  delete: { id: 'channelCategoryHeading.delete', defaultMessage: 'Delete category' },
  moveFailed: { id: 'rankedCategory.moveFailed', defaultMessage: "Couldn't move the category" },
});

interface CategoryMenuItemsProps {
  readonly category: Pick<ListedCategory, 'key' | 'name'>;
}

/** The actions for a whole category, for members who manage channels or roles. */
export function CategoryMenuItems({ category: { key, name } }: CategoryMenuItemsProps) {
  const { formatMessage } = useAppIntl();
  const { can, channels, community, control } = useCommunityPage();
  const open = useOpenPageDialog();
  const { moveCategory } = useRankedRoles(community);
  const fileChannels = useFileChannels();
  const categoryChannels = channels
    .filter(({ category, categoryId }) => category && (categoryId ?? categoryKey(category)) === key)
    .map(({ idHex }) => idHex);
  const ranked = control?.rankedRoster ? sortedCategories(control) : [];
  const index = ranked.findIndex(({ idHex }) => idHex === key);
  const categoryId = ranked[index]?.idHex;

  const move = (to: number) => {
    if (!categoryId) return;
    moveCategory({ idHex: categoryId, index: to }).catch((error: unknown) =>
      toastFailure(formatMessage(MESSAGES.moveFailed), error),
    );
  };
  const permissions = categoryId && can.manageRoles && (
    <DropdownMenuItem
      onSelect={() => open({ kind: 'permissions', scope: { kind: 'category', idHex: categoryId, name } })}
    >
      <Shield />
      {formatMessage(MESSAGES.permissions)}
    </DropdownMenuItem>
  );
  if (!can.manageChannels) return permissions;
  return (
    <>
      <DropdownMenuItem
        onSelect={() =>
          open({
            kind: 'nameCategory',
            name,
            channelIds: categoryChannels,
            ...(categoryId && { categoryId }),
          })
        }
      >
        <Pencil />
        {formatMessage(MESSAGES.rename)}
      </DropdownMenuItem>
      {categoryChannels.length > 0 && (
        <DropdownMenuItem onSelect={() => void fileChannels(categoryChannels)}>
          <FolderMinus />
          {formatMessage(MESSAGES.ungroup)}
        </DropdownMenuItem>
      )}
      {index > 0 && (
        <DropdownMenuItem onSelect={() => move(index - 1)}>
          <ArrowUp />
          {formatMessage(MESSAGES.moveUp)}
        </DropdownMenuItem>
      )}
      {categoryId && index < ranked.length - 1 && (
        <DropdownMenuItem onSelect={() => move(index + 1)}>
          <ArrowDown />
          {formatMessage(MESSAGES.moveDown)}
        </DropdownMenuItem>
      )}
      {permissions}
      {categoryId && (
        <>
          <DropdownMenuSeparator />
          <DropdownMenuItem destructive onSelect={() => open({ kind: 'deleteCategory', categoryId, name })}>
            <Trash2 />
            {formatMessage(MESSAGES.delete)}
          </DropdownMenuItem>
        </>
      )}
    </>
  );
}
