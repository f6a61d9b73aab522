'use no memo';

import { useCallback, useRef, useState, type MouseEvent, type RefObject } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import { useTopicSubscriptions } from '#src/community/features/topics/use-topic-subscriptions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { sortedCategories } from '#src/community/sync/channels/channel-order.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { ArrangingControls } from '../channels/dragging/channel-arranging.tsx';
import type { Arrange } from '../channels/dragging/use-arrange-channels.ts';
import { useCommunityUnread } from '#src/community/view/read-marks/unread-context.ts';
import { CategoryHeading } from './category-heading.tsx';
import { ChannelRow } from './channel-row.tsx';
import { type ListedCategory, MUTED_GROUP_KEY, planChannelGroups } from './plan-channel-groups.ts';
import { useFoldedCategories } from './use-folded-categories.ts';

const ChannelMenuItems = lazyPart('page', async () => (await import('./channel-menu-items.tsx')).ChannelMenuItems);

const CategoryMenuItems = lazyPart('page', async () => (await import('./category-menu-items.tsx')).CategoryMenuItems);

const ChannelArranging = lazyPart(
  'page',
  async () => (await import('../channels/dragging/channel-arranging.tsx')).ChannelArranging,
);

const MUTED = { id: 'tavrinePage.mutedChannels', defaultMessage: 'Muted · {count}' };
const HINT = { id: 'topics.followingHint', defaultMessage: 'Follow topics to keep them in this sidebar.' };

/** After this time, the known channels are shown, even if others may be missing. */
const PATIENCE_MS = 5_000;

export interface ChannelListProps {
  /** The scroll container of the list. */
  readonly columnRef: RefObject<HTMLElement | null>;
  readonly onSelect: () => void;
}

/** The topics that the user follows and all voice channels, by category. The main channel is shown above the list. */
export function ChannelList({ columnRef, onSelect }: ChannelListProps) {
  const { formatMessage } = useAppIntl();
  const {
    can,
    channel: current,
    channels: stored,
    community,
    communityId,
    control,
    isDissolved,
    members,
    view,
  } = useCommunityPage();
  const canManage = can.manageChannels && !isDissolved;
  const [arrange, setArrange] = useState<Arrange>();
  const channels = arrange ? arrange(stored) : stored;
  const arranging = useRef<ArrangingControls>(null);
  const { byChannel } = useCommunityUnread();
  const { folded, toggle } = useFoldedCategories(communityId);
  const { isTavrineChannelMuted } = useMutes();
  const menu = useContextMenuState();
  const [menuChannel, setMenuChannel] = useState<CommunityChannel>();
  const hasCategoryMenu = !isDissolved && (can.manageChannels || (can.manageRoles && control?.rankedRoster));
  // Until the community's entries have been read, only the channels whose keys the account has are known.
  const isIncomplete = control === undefined || channels.length === 0;
  const isSkeletonShown = useDelayedFlag(isIncomplete);
  const isLate = useDelayedFlag(isIncomplete, PATIENCE_MS);
  const categoryMenu = useContextMenuState();
  const [menuCategory, setMenuCategory] = useState<ListedCategory>();
  const openCategoryMenu = (event: MouseEvent, category: ListedCategory) => {
    setMenuCategory(category);
    categoryMenu.onContextMenu(event);
  };
  const { onContextMenu } = menu;
  // Memoised, because a new function would render all rows again.
  const openMenu = useCallback(
    (event: MouseEvent, channel: CommunityChannel) => {
      setMenuChannel(channel);
      onContextMenu(event);
    },
    [onContextMenu],
  );
  const isCurrent = ({ idHex }: CommunityChannel) => view === 'channel' && idHex === current?.idHex;
  const isMuted = ({ idHex }: CommunityChannel) => isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, communityId, idHex);
  const { isSubscribed } = useTopicSubscriptions();
  const listed = channels.filter(
    ({ idHex, view: kind }) => idHex !== MAIN_CHANNEL_ID && (kind === 'voice' || isSubscribed(idHex)),
  );
  const groups = planChannelGroups(listed, {
    categories: control?.rankedRoster ? sortedCategories(control) : [],
    // Hides categories whose topics the user doesn't follow. Only managers see a category whose channels are all hidden
    // from them.
    showsEmpty: (id) =>
      !channels.some(({ categoryId }) => categoryId === id) &&
      (canManage ||
        ![...control!.channels.values()].some(({ deleted, metadata }) => !deleted && metadata.category === id)),
    folded,
    isCurrent,
    isUnread: ({ idHex }) => byChannel.has(idHex),
    isMuted,
    mutedTitle: (count) => formatMessage(MUTED, { count }),
  });
  const topics = channels.filter(({ idHex, view: kind }) => idHex !== MAIN_CHANNEL_ID && kind !== 'voice');
  const isHintShown = useDelayedFlag(
    !isIncomplete && topics.length > 0 && !topics.some(({ idHex }) => isSubscribed(idHex)),
  );
  if (isIncomplete && !(isLate && channels.length > 0)) return isSkeletonShown && <ChannelListSkeleton />;
  if (!community) return null;
  return (
    <>
      {isHintShown && <p className="column-wide px-2 py-1 text-sm text-muted-foreground">{formatMessage(HINT)}</p>}
      {groups.map(({ category, channels: shown, hasUnread }) => (
        <div
          key={category?.key ?? ''}
          role="group"
          aria-label={category?.name}
          data-category={category?.key === MUTED_GROUP_KEY ? undefined : (category?.key ?? '')}
        >
          {category && (
            <CategoryHeading
              name={category.name}
              isFolded={category.isFolded}
              hasUnread={hasUnread}
              onToggle={() => toggle(category.key)}
              onContextMenu={
                hasCategoryMenu && category.key !== MUTED_GROUP_KEY
                  ? (event) => openCategoryMenu(event, category)
                  : undefined
              }
            />
          )}
          {canManage && category && !category.isFolded && shown.length === 0 && <div data-empty-category="" />}
          {shown.map((channel) => (
            <ChannelRow
              key={channel.idHex}
              community={community}
              channel={channel}
              members={members}
              active={isCurrent(channel)}
              muted={isMuted(channel)}
              unread={byChannel.get(channel.idHex)}
              onSelect={onSelect}
              onContextMenu={openMenu}
            />
          ))}
        </div>
      ))}
      {canManage && (
        <LaterPart>
          <ChannelArranging
            controls={arranging}
            setArrange={(next) => setArrange(() => next)}
            {...{ channels, columnRef }}
          />
        </LaterPart>
      )}
      <PointMenu menu={menu} className="w-56">
        {menuChannel && <ChannelMenuItems channel={menuChannel} arranging={arranging} />}
      </PointMenu>
      <PointMenu menu={categoryMenu} className="w-52">
        {menuCategory && <CategoryMenuItems category={menuCategory} />}
      </PointMenu>
    </>
  );
}

const ChannelListSkeleton = () =>
  [60, 45, 70].map((width) => (
    <div key={width} className="flex h-8 items-center gap-2 px-2 touch:h-11">
      <Skeleton className="size-4.5" />
      <Skeleton className="column-wide h-4" style={{ width: `${width}%` }} />
    </div>
  ));
