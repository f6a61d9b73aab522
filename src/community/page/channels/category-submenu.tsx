import { FolderInput } from 'lucide-react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { type MessageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem, DropdownMenuSeparator } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { DROPDOWN_PARTS, MenuSection } from '#src/chat/timeline/panels/moderation/menu-section.tsx';
import { setChannelCategory } from '#src/community/admin/channels/file-channels.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { categoryKey, distinctCategoryNames } from '#src/community/sync/channels/channel-categories.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  moveToCategory: { id: 'tavrinePage.channelRow.moveToCategory', defaultMessage: 'Move to category' },
  newCategory: { id: 'tavrinePage.channelRow.newCategory', defaultMessage: 'New category…' },
  removeFromCategory: { id: 'tavrinePage.channelRow.removeFromCategory', defaultMessage: 'Remove from category' },
  moveFailed: { id: 'tavrinePage.channel.moveFailed', defaultMessage: "Couldn't move the channel" },
});

export interface CategorySubmenuProps {
  readonly channel: CommunityChannel;
  readonly label?: MessageDescriptor;
  readonly failure?: MessageDescriptor;
  /** Called with the name of the new category; `undefined` for none. */
  readonly onMoved?: (category: string | undefined) => void;
}

/** A submenu with the categories that a channel can be moved to. */
export function CategorySubmenu({
  channel,
  failure = MESSAGES.moveFailed,
  label = MESSAGES.moveToCategory,
  onMoved,
}: CategorySubmenuProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community, control } = useCommunityPage();
  const open = useOpenPageDialog();
  const { mutateAsync: file } = useCommunityChange(community, setChannelCategory);
  const channelIdHex: ChannelId = channel.idHex;
  const categories = control?.rankedRoster
    ? sortedCategories(control).map(({ idHex, name }) => ({ key: idHex, name: name || idHex.slice(0, 8) }))
    : distinctCategoryNames(channels, ({ category }) => category).map((name) => ({ key: categoryKey(name), name }));
  const currentId = channel.categoryId ?? categoryKey(channel.category ?? '');
  /** With ranked roles, `category` is an id, because names can be missing or duplicated. */
  const move = (category?: string, name?: string) =>
    void file({ channelIdHex, category }).then(
      () => onMoved?.(name),
      (error: unknown) => toastFailure(formatMessage(failure), error),
    );
  return (
    <MenuSection parts={DROPDOWN_PARTS} icon={FolderInput} label={formatMessage(label)} className="w-52">
      {categories.map(({ key, name }) => (
        <DropdownMenuItem
          key={key}
          disabled={key === currentId}
          onSelect={() => move(control?.rankedRoster ? key : name, name)}
        >
          <span className="truncate">{name}</span>
        </DropdownMenuItem>
      ))}
      {categories.length > 0 && <DropdownMenuSeparator />}
      <DropdownMenuItem onSelect={() => open({ kind: 'nameCategory', name: '', channelIds: [channelIdHex] })}>
        {formatMessage(MESSAGES.newCategory)}
      </DropdownMenuItem>
      {channel.category && (
        <DropdownMenuItem onSelect={() => move()}>{formatMessage(MESSAGES.removeFromCategory)}</DropdownMenuItem>
      )}
    </MenuSection>
  );
}
