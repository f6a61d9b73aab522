import { Bell, BellDot, CheckCheck, List } from 'lucide-react';
import { useRef, useState } from 'react';
import { useReadState } from '#src/accounts/read-marks/read-state-context.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { tavrineMentionReadKey } from '#src/core/names/room-keys.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { useInviteInbox } from '#src/community/admin/invites/received/use-invite-inbox.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { useTavrineMentions } from '#src/community/view/read-marks/use-tavrine-mentions.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { useGroupMentions } from '#src/groups/following/use-group-mentions.ts';
import { NotificationItem } from './notification-item.tsx';
import {
  groupMentionRow,
  inviteRow,
  listNotificationRows,
  mentionRow,
  type NotificationRow,
} from './notification-rows.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'notificationsPage.title', defaultMessage: 'Notifications' },
  markAllRead: { id: 'notificationsPage.markAllRead', defaultMessage: 'Mark all read' },
  all: { id: 'notificationsPage.filter.all', defaultMessage: 'All' },
  unread: { id: 'notificationsPage.unread', defaultMessage: 'Unread' },
  unknownChannel: { id: 'notificationsPage.unknownChannel', defaultMessage: 'unknown channel' },
  invite: { id: 'notificationsPage.tavrineInvite', defaultMessage: 'Tavrine invite' },
  allCaughtUp: { id: 'notificationsPage.allCaughtUp', defaultMessage: "You're all caught up." },
  empty: {
    id: 'notificationsPage.nothingYet',
    defaultMessage: 'No notifications yet. Mentions and invites will appear here.',
  },
});

const MAX_COUNT = 99;
/** These fill a screen and are rendered with the page. */
const FIRST_ROWS = 20;
/** Height of a row with a short text. */
const ROW_PX = 76;

/** Lists mentions of the account and invites, with links to them. */
export const NotificationsPage = () => (
  <StartedConversationsProvider>
    <Notifications />
  </StartedConversationsProvider>
);

function Notifications() {
  const { formatMessage, formatNumber } = useAppIntl();
  const navigate = useNavigate();
  const { markRead } = useReadState();
  const [filter, setFilter] = useState<'all' | 'unread'>('all');
  const scroller = useRef<HTMLDivElement>(null);
  const { community, rows, sourceOf } = useNotificationRows();
  const unread = rows.filter((row) => row.unread);
  const shown = filter === 'unread' ? unread : rows;
  const markAllRead = () => unread.forEach(({ createdAt, readKey }) => markRead(readKey, createdAt));
  const open = ({ createdAt, readKey, route }: NotificationRow) => {
    markRead(readKey, createdAt);
    void navigate(route);
  };
  const nothing = (
    <EmptyState icon={<Bell />} className="py-16">
      {formatMessage(filter === 'unread' ? MESSAGES.allCaughtUp : MESSAGES.empty)}
    </EmptyState>
  );
  return (
    <DetailPage
      scroller={scroller}
      title={formatMessage(MESSAGES.title)}
      icon={<Bell aria-hidden />}
      actions={
        <>
          {unread.length > 0 && (
            <span className="num rounded-full bg-ring px-1.5 text-xs font-semibold text-background">
              {unread.length > MAX_COUNT ? `${formatNumber(MAX_COUNT)}+` : formatNumber(unread.length)}
            </span>
          )}
          <Button
            variant="ghost"
            size="small"
            icon={<CheckCheck />}
            aria-label={formatMessage(MESSAGES.markAllRead)}
            disabled={unread.length === 0}
            onClick={markAllRead}
            className="ms-auto"
          >
            <span className="max-sm:hidden">{formatMessage(MESSAGES.markAllRead)}</span>
          </Button>
        </>
      }
    >
      <PillTabs
        tabs={[
          { id: 'all', icon: <List />, label: formatMessage(MESSAGES.all) },
          { id: 'unread', icon: <BellDot />, label: formatMessage(MESSAGES.unread) },
        ]}
        value={filter}
        onChange={setFilter}
        labels="always"
        className="-mx-1"
      />
      {shown.length === 0 ? (
        rows.length > 0 ? (
          nothing
        ) : (
          <UnlessAway>{nothing}</UnlessAway>
        )
      ) : (
        <CommunityMediaPolicyProvider community={community}>
          <ul className="grid gap-0.5">
            {shown.map((row, at) => (
              <li key={row.id}>
                <DeferredRow active={at >= FIRST_ROWS} minHeight={ROW_PX} rootRef={scroller}>
                  <NotificationItem row={row} source={sourceOf(row)} onOpen={() => open(row)} />
                </DeferredRow>
              </li>
            ))}
          </ul>
        </CommunityMediaPolicyProvider>
      )}
    </DetailPage>
  );
}

/** The rows from this device's data. The live subscription and the background sync add new ones. */
function useNotificationRows() {
  const { formatMessage } = useAppIntl();
  const { getLastRead } = useReadState();
  const inbox = useInviteInbox();
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const { data: state } = useControlState(community, false);
  const channels = useCommunityChannels(community, false);
  const nameOf = useChannelNames();
  const { mentions } = useTavrineMentions(community, channels);
  const lastReadSecs = getLastRead(tavrineMentionReadKey(community?.idHex ?? ''));
  const mentionRows = community
    ? mentions.flatMap((message) => mentionRow(message, community.idHex, lastReadSecs) ?? [])
    : [];
  const groupRows = useGroupMentions().map(groupMentionRow);
  const sourceOf = (row: NotificationRow): string => {
    if (row.kind === 'invite') return formatMessage(MESSAGES.invite);
    const { place } = row;
    if ('name' in place) return place.name;
    const channel = channels.find(({ idHex }) => idHex === place.channelId);
    const name = channel ? nameOf(channel) : formatMessage(MESSAGES.unknownChannel);
    return `${state?.metadata?.name ?? community?.name ?? ''} · #${name}`;
  };
  const rows = listNotificationRows(inbox.items.map(inviteRow), [...mentionRows, ...groupRows]);
  return { community, rows, sourceOf };
}
