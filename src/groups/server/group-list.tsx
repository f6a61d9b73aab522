import { CloudOff, Hash } from 'lucide-react';
import { useState, type MouseEvent, type ReactNode } from 'react';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useGroup } from '../data/use-group.ts';
import type { RelayGroupsQuery } from '../data/use-relay-groups.ts';
import { useVelkDmVisibility } from '../data/use-velk-dms.ts';
import { unlistedGroupIds } from '../model/relay-group.ts';
import type { RelayGroup } from '../types.ts';
import { GroupMenuItems } from './group-menu-items.tsx';
import { GroupRow } from './group-row.tsx';
import { MissingGroupRow } from './missing-group-row.tsx';
import { planSections } from './plan-sections.ts';

const MESSAGES = messageDescriptorMap({
  connecting: { id: 'channelSidebar.connecting', defaultMessage: 'Connecting to server…' },
  noChannels: { id: 'channelSidebar.noChannels', defaultMessage: 'No channels yet.' },
  notFound: { id: 'channelSidebar.notFound', defaultMessage: 'Not found on this server' },
  unreachable: {
    id: 'channelSidebar.unreachable',
    defaultMessage: 'Couldn’t reach this server. It may be offline or unreachable.',
  },
  forums: { id: 'channelSidebar.forums', defaultMessage: 'Forums' },
  directMessages: { id: 'channelSidebar.directMessages', defaultMessage: 'Direct messages' },
  archived: { id: 'channelSidebar.archived', defaultMessage: 'Archived' },
});

const SLOW_MS = 2_500;
const SKELETON_WIDTHS = [60, 45, 70, 55, 40, 65];

export interface GroupListProps {
  readonly relayUrl: RelayUrl;
  readonly listing: RelayGroupsQuery;
  readonly unread: ReadonlyMap<string, { readonly latest: number; readonly mention: boolean }>;
  readonly markGroupRead: (groupId: string) => void;
  readonly onSelect: () => void;
}

/** The channels of a server. Those of a workspace are divided into sections. */
export function GroupList({ listing, markGroupRead, onSelect, relayUrl, unread }: GroupListProps) {
  const { formatMessage } = useAppIntl();
  const { isError, isFetching, isLoading, refetch } = listing;
  const { isVelk } = useIsVelkServer(relayUrl);
  const route = parseRoutePath(useLocation().pathname);
  const current = route?.kind === 'nip29' ? route.groupId : undefined;
  const groups = useFreshGroups(relayUrl, listing.data, current);
  const sections = planSections(groups, useVelkDmVisibility(isVelk ? relayUrl : undefined));
  const missing = useMissingGroups(relayUrl, groups, !isVelk && !isLoading && !isFetching && !isError);
  const menu = useContextMenuState();
  const [menuGroup, setMenuGroup] = useState<RelayGroup>();
  const openMenu = (event: MouseEvent, group: RelayGroup) => {
    setMenuGroup(group);
    menu.onContextMenu(event);
  };
  const rowsOf = (some: readonly RelayGroup[], flags?: { isConversation?: boolean; isArchived?: boolean }) =>
    some.map((group) => (
      <GroupRow
        key={group.id}
        group={group}
        isCurrent={group.id === current}
        unread={unread.get(group.id)}
        onSelect={onSelect}
        onContextMenu={openMenu}
        {...flags}
      />
    ));
  if (isLoading) return <ListLoading />;
  const shown = isVelk ? Object.values(sections).flat() : [...groups, ...missing];
  if (shown.length === 0) {
    return isError ? (
      <EmptyState
        icon={<CloudOff />}
        action={
          <Button size="small" busy={isFetching} onClick={() => void refetch()}>
            {formatMessage(COMMON_MESSAGES.retry)}
          </Button>
        }
      >
        {formatMessage(MESSAGES.unreachable)}
      </EmptyState>
    ) : (
      <EmptyState icon={<Hash />}>{formatMessage(MESSAGES.noChannels)}</EmptyState>
    );
  }
  const menuUnread = menuGroup && unread.get(menuGroup.id);
  return (
    <>
      {isVelk ? (
        <>
          {rowsOf(sections.streams)}
          <Section title={formatMessage(MESSAGES.forums)}>{rowsOf(sections.forums)}</Section>
          <Section title={formatMessage(MESSAGES.directMessages)}>
            {rowsOf(sections.conversations, { isConversation: true })}
          </Section>
          <Section title={formatMessage(MESSAGES.archived)}>{rowsOf(sections.archived, { isArchived: true })}</Section>
        </>
      ) : (
        <>
          {rowsOf(groups)}
          <Section title={formatMessage(MESSAGES.notFound)}>
            {missing.map((groupId) => (
              <MissingGroupRow key={groupId} {...{ groupId, relayUrl }} />
            ))}
          </Section>
        </>
      )}
      <PointMenu menu={menu} className="w-56">
        {menuGroup && (
          <GroupMenuItems group={menuGroup} onMarkRead={menuUnread && (() => markGroupRead(menuGroup.id))} />
        )}
      </PointMenu>
    </>
  );
}

/**
 * The open group is refreshed often and the whole list seldom. Uses the newer state, so that the group has the same
 * name in both places.
 */
function useFreshGroups(
  relayUrl: RelayUrl,
  listed: readonly RelayGroup[] = [],
  openId: string | undefined,
): readonly RelayGroup[] {
  const open = useGroup(openId ? relayUrl : undefined, openId).data?.group;
  return listed.map((group) =>
    open?.id === group.id && open.event.created_at > group.event.created_at ? open : group,
  );
}

/** The account's groups that the server doesn't know, once it has answered. */
function useMissingGroups(relayUrl: RelayUrl, groups: readonly RelayGroup[], hasAnswered: boolean): readonly string[] {
  const { user } = useCurrentUser();
  const { data: list } = useUserGroupList();
  return user && list && hasAnswered ? unlistedGroupIds(list.groups, relayUrl, groups) : [];
}

interface SectionProps {
  readonly title: string;
  readonly children: readonly ReactNode[];
}

const Section = ({ children, title }: SectionProps) =>
  children.length > 0 && (
    <section aria-label={title}>
      <h2 className="caps flex h-9 items-end px-2 pb-1.5">{title}</h2>
      {children}
    </section>
  );

function ListLoading() {
  const { formatMessage } = useAppIntl();
  const isWaiting = useDelayedFlag(true);
  const isSlow = useDelayedFlag(true, SLOW_MS);
  if (!isWaiting) return null;
  if (isSlow) {
    return (
      <p role="status" className="flex items-center gap-2 px-2 py-1 text-sm text-muted-foreground">
        <Spinner className="size-4" />
        {formatMessage(MESSAGES.connecting)}
      </p>
    );
  }
  return SKELETON_WIDTHS.map((width) => (
    <div key={width} className="flex h-8 items-center gap-2 px-2 touch:h-11">
      <Skeleton className="size-4.5" />
      <Skeleton className="h-4" style={{ width: `${width}%` }} />
    </div>
  ));
}
