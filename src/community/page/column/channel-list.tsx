import { ChevronDown } from 'lucide-react';
import { useState, type MouseEvent } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { COMMUNITY_ROOM_PREFIX } from '#src/core/names/room-keys.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { PointMenu, useContextMenuState } from '#src/shell/ui/point-menu.tsx';
import { Skeleton } from '#src/shell/ui/skeleton.tsx';
import { useMutes } from '#src/community/admin/use-mutes.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { useCommunityUnread } from '../state/unread-context.ts';
import { ChannelRow } from './channel-row.tsx';
import { planChannelGroups } from './plan-channel-groups.ts';
import { useFoldedCategories } from './use-folded-categories.ts';

export const ChannelMenuItems = lazyPart(
  'page',
  async () => (await import('./channel-menu-items.tsx')).ChannelMenuItems,
);

const MUTED = { id: 'tavrinePage.mutedChannels', defaultMessage: 'Muted · {count}' };

/** All channels by category. The main one stands above the list, where nobody has to look for it. */
export function ChannelList({ onSelect }: { readonly onSelect: () => void }) {
  const { formatMessage } = useAppIntl();
  const { channel: current, channels, communityId, view } = useCommunityPage();
  const { byChannel } = useCommunityUnread();
  const { folded, toggle } = useFoldedCategories(communityId);
  const { isTavrineChannelMuted } = useMutes();
  const menu = useContextMenuState();
  const [menuChannel, setMenuChannel] = useState<CommunityChannel>();
  const isWaiting = useDelayedFlag(channels.length === 0);
  const openMenu = (event: MouseEvent, channel: CommunityChannel) => {
    setMenuChannel(channel);
    menu.onContextMenu(event);
  };
  const isCurrent = ({ idHex }: CommunityChannel) => view === 'channel' && idHex === current?.idHex;
  const isMuted = ({ idHex }: CommunityChannel) => isTavrineChannelMuted(COMMUNITY_ROOM_PREFIX, communityId, idHex);
  const groups = planChannelGroups(
    channels.filter(({ idHex }) => idHex !== MAIN_CHANNEL_ID),
    {
      folded,
      isCurrent,
      isUnread: ({ idHex }) => byChannel.has(idHex),
      isMuted,
      mutedTitle: (count) => formatMessage(MUTED, { count }),
    },
  );
  if (isWaiting) return <ChannelListSkeleton />;
  return (
    <>
      {groups.map(({ category, channels: shown }) => (
        <div key={category?.key ?? ''} role="group" aria-label={category?.name}>
          {category && (
            <CategoryHeading name={category.name} isFolded={category.isFolded} onToggle={() => toggle(category.key)} />
          )}
          {shown.map((channel) => (
            <ChannelRow
              key={channel.idHex}
              communityId={communityId}
              channel={channel}
              active={isCurrent(channel)}
              muted={isMuted(channel)}
              unread={byChannel.get(channel.idHex)}
              onSelect={onSelect}
              onContextMenu={openMenu}
            />
          ))}
        </div>
      ))}
      <PointMenu menu={menu} className="w-56">
        {menuChannel && <ChannelMenuItems channel={menuChannel} />}
      </PointMenu>
    </>
  );
}

interface CategoryHeadingProps {
  readonly name: string;
  readonly isFolded: boolean;
  readonly onToggle: () => void;
}

const CategoryHeading = ({ isFolded, name, onToggle }: CategoryHeadingProps) => (
  <div className="column-wide pt-2">
    <button
      type="button"
      aria-expanded={!isFolded}
      onClick={onToggle}
      className="caps flex h-7 w-full items-center gap-1 pr-2 pl-1 text-start hover:text-foreground touch:h-9"
    >
      <ChevronDown
        aria-hidden
        className={cn('size-3.5 stroke-2 transition-transform duration-200', isFolded && '-rotate-90')}
      />
      <span className="truncate">{name}</span>
    </button>
  </div>
);

const ChannelListSkeleton = () =>
  [60, 45, 70].map((width) => (
    <div key={width} className="flex h-8 items-center gap-2 px-2 touch:h-11">
      <Skeleton className="size-4.5" />
      <Skeleton className="column-wide h-4" style={{ width: `${width}%` }} />
    </div>
  ));
