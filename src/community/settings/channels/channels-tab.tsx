import { Ellipsis, Plus } from 'lucide-react';
import { useRef, useState, type MouseEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { useFocusWhenBack } from '#src/shell/ui/focus/use-focus-when-back.ts';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { useCommunityChange } from '#src/community/admin/use-community-change.ts';
import { useTopicSubscriptions } from '#src/community/features/topics/use-topic-subscriptions.ts';
import { ChannelArranging } from '#src/community/page/channels/dragging/channel-arranging.tsx';
import type { Arrange } from '#src/community/page/channels/dragging/use-arrange-channels.ts';
import { CategoryHeading } from '#src/community/page/column/category-heading.tsx';
import { CategoryMenuItems } from '#src/community/page/column/category-menu-items.tsx';
import type { ListedCategory } from '#src/community/page/column/plan-channel-groups.ts';
import { groupChannelsByCategory, orderChannelCategories } from '#src/community/sync/channels/channel-categories.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { ChannelSettingsRow } from './channel-settings-row.tsx';
import { LineForm } from './line-form.tsx';
import { useChannelAction } from './use-channel-action.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communitySettingsView.channels.title', defaultMessage: 'Channels' },
  add: { id: 'communitySettingsView.channels.add', defaultMessage: 'Add channel' },
  placeholder: { id: 'communitySettingsView.channels.newPlaceholder', defaultMessage: 'new-channel' },
  create: { id: 'communitySettingsView.channels.create', defaultMessage: 'Create channel' },
  createFailed: { id: 'communitySettingsView.channels.createFailed', defaultMessage: "Couldn't create channel" },
  name: { id: 'ostrel.channelName', defaultMessage: 'Channel name' },
});
const CATEGORIES = messageDescriptorMap({
  title: { id: 'communitySettingsView.categories.title', defaultMessage: 'Categories' },
  add: { id: 'communitySettingsView.categories.add', defaultMessage: 'Add category' },
  empty: { id: 'communitySettingsView.categories.empty', defaultMessage: 'No categories yet.' },
  actions: { id: 'communitySettingsView.category.actions', defaultMessage: 'Actions for {name}' },
});

/** All channels of a community, with the actions for members who can manage them. */
export function ChannelsSettingsTab() {
  const { formatMessage } = useAppIntl();
  const { can, control, isDissolved } = useCommunityPage();
  const canManage = can.manageChannels && !isDissolved;
  const hasCategoryMenu = canManage || (can.manageRoles && !isDissolved && control?.rankedRoster === true);
  const [isAdding, setAdding] = useState(false);
  const addButton = useFocusWhenBack(isAdding);
  return (
    <div className="grid grid-cols-1 gap-6">
      <section className="grid grid-cols-1 gap-3">
        <header className="flex min-h-9 flex-wrap items-center justify-between gap-2">
          <h2 className="font-semibold">{formatMessage(MESSAGES.title)}</h2>
          {canManage && !isAdding && (
            <Button ref={addButton} size="small" icon={<Plus className="size-4" />} onClick={() => setAdding(true)}>
              {formatMessage(MESSAGES.add)}
            </Button>
          )}
        </header>
        <ChannelsByCategory canManage={canManage} hasCategoryMenu={hasCategoryMenu} />
        {isAdding && <NewChannel onClose={() => setAdding(false)} />}
      </section>
      {hasCategoryMenu && control?.rankedRoster && <RankedCategoriesSection canManage={canManage} />}
    </div>
  );
}

interface ChannelsByCategoryProps {
  readonly canManage: boolean;
  readonly hasCategoryMenu: boolean;
}

function ChannelsByCategory({ canManage, hasCategoryMenu }: ChannelsByCategoryProps) {
  const { channels: stored, control } = useCommunityPage();
  const [arrange, setArrange] = useState<Arrange>();
  const channels = arrange ? arrange(stored) : stored;
  const [folded, setFolded] = useState<readonly string[]>([]);
  const columnRef = useRef<HTMLDivElement>(null);
  const menu = useContextMenuState();
  const [menuCategory, setMenuCategory] = useState<ListedCategory>();
  const groups = groupChannelsByCategory(channels, ({ category }) => category);
  const categories = control?.rankedRoster ? sortedCategories(control) : [];
  const toggle = (key: string) =>
    setFolded((known) => (known.includes(key) ? known.filter((each) => each !== key) : [...known, key]));
  const openMenu = (event: MouseEvent, category: ListedCategory) => {
    setMenuCategory(category);
    menu.onContextMenu(event);
  };
  return (
    <div ref={columnRef} className="fade-below -mx-1 max-h-[60vh] touch-list overflow-y-auto overscroll-contain px-1">
      <ul data-category="">
        {groups.uncategorized.map((channel) => (
          <ChannelSettingsRow key={channel.idHex} {...{ canManage, channel }} />
        ))}
      </ul>
      {orderChannelCategories(groups.categories, categories, () => true).map(({ channels: own, key, name }) => {
        const category = { key, name, isFolded: folded.includes(key) };
        return (
          <div key={key} role="group" aria-label={name} data-category={key}>
            <CategoryHeading
              name={name}
              isFolded={category.isFolded}
              onToggle={() => toggle(key)}
              onContextMenu={hasCategoryMenu ? (event) => openMenu(event, category) : undefined}
            />
            {own.length === 0 && <div data-empty-category="" />}
            {!category.isFolded && (
              <ul>
                {own.map((channel) => (
                  <ChannelSettingsRow key={channel.idHex} {...{ canManage, channel }} />
                ))}
              </ul>
            )}
          </div>
        );
      })}
      {canManage && <ChannelArranging setArrange={(next) => setArrange(() => next)} {...{ channels, columnRef }} />}
      <PointMenu menu={menu} className="w-52">
        {menuCategory && <CategoryMenuItems category={menuCategory} />}
      </PointMenu>
    </div>
  );
}

function NewChannel({ onClose }: { readonly onClose: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const { mutateAsync: create } = useCommunityChange(community, createChannel);
  const { setSubscribed } = useTopicSubscriptions();
  const { isBusy, run } = useChannelAction();
  const make = async (name: string) => {
    const { channelIdHex } = await create({ name });
    setSubscribed(channelIdHex, true);
  };
  const submit = async (name: string) => {
    if (name && (await run(MESSAGES.createFailed, () => make(name)))) onClose();
  };
  return (
    <LineForm
      label={formatMessage(MESSAGES.name)}
      placeholder={formatMessage(MESSAGES.placeholder)}
      isBusy={isBusy}
      onSubmit={(name) => void submit(name)}
      onCancel={onClose}
      button={(name) => (
        <Button type="submit" variant="primary" busy={isBusy} disabled={!name}>
          {formatMessage(MESSAGES.create)}
        </Button>
      )}
    />
  );
}

/** With ranked roles, categories can exist without channels. */
function RankedCategoriesSection({ canManage }: { readonly canManage: boolean }) {
  const { formatMessage } = useAppIntl();
  const { control } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  const categories = control ? sortedCategories(control) : [];
  return (
    <section className="grid grid-cols-1 gap-2">
      <header className="flex min-h-9 flex-wrap items-center justify-between gap-2">
        <h2 className="font-semibold">{formatMessage(CATEGORIES.title)}</h2>
        {canManage && (
          <Button
            size="small"
            icon={<Plus className="size-4" />}
            onClick={() => openDialog({ kind: 'nameCategory', name: '', channelIds: [] })}
          >
            {formatMessage(CATEGORIES.add)}
          </Button>
        )}
      </header>
      {categories.length === 0 && <p className="text-muted-foreground">{formatMessage(CATEGORIES.empty)}</p>}
      <ul ref={keepFocusInList}>
        {categories.map(({ idHex: key, name: given }) => {
          const name = given || key.slice(0, 8);
          return (
            <li key={key} className="flex min-h-9 items-center justify-between gap-2">
              <span className="truncate">{name}</span>
              <DropdownMenu>
                <DropdownMenuTrigger asChild>
                  <IconButton label={formatMessage(CATEGORIES.actions, { name })}>
                    <Ellipsis />
                  </IconButton>
                </DropdownMenuTrigger>
                <DropdownMenuContent align="end" className="w-52">
                  <CategoryMenuItems category={{ key, name }} />
                </DropdownMenuContent>
              </DropdownMenu>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
