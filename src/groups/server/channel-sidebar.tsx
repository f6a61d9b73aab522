import { AtSign, ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useReadMarker } from '#src/accounts/read-marks/read-state-context.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { groupReadKey } from '#src/core/names/room-keys.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { AccountArea } from '#src/shell/ui/panes/account-area.tsx';
import { ChannelSidebarView } from '#src/shell/ui/panes/channel-sidebar-view.tsx';
import { ColumnRow } from '#src/shell/ui/panes/column-row.tsx';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { CallBarSlot } from '#src/chat/timeline/room/stage-slots.tsx';
import { useRelayGroups } from '../data/use-relay-groups.ts';
import { useRelayInbox } from '../data/use-relay-inbox.ts';
import { useGroupUnread } from '../following/use-group-unread.ts';
import { ServerIdentityDialog } from './server-identity-dialog.tsx';
import { useGroupParts } from '../parts.ts';
import { CreateGroupDialog } from './create-group-dialog.tsx';
import { GroupBannerImage } from './group-banner-image.tsx';
import { GroupList } from './group-list.tsx';
import { ServerAvatar, useServerName } from './server-avatar.tsx';
import { ServerMenu } from './server-menu.tsx';
import { useNewGroups } from './use-new-groups.ts';

const MESSAGES = messageDescriptorMap({
  serverMenu: { id: 'channelSidebar.serverMenu', defaultMessage: 'Server menu' },
  createChannel: { id: 'channelSidebar.createChannel', defaultMessage: 'Create channel' },
  inbox: { id: 'channelSidebar.inbox', defaultMessage: 'Inbox' },
  unreadMentions: {
    id: 'channelSidebar.unreadMentions',
    defaultMessage: '{count, plural, one {# unread mention} other {# unread mentions}}',
  },
});

const MAX_SHOWN_COUNT = 99;

export interface ChannelSidebarProps {
  readonly relayUrl: RelayUrl;
  /** Called when something was chosen, so that a column that covers the page can close. */
  readonly onNavigate?: () => void;
}

/**
 * The column of a server, with its channels and the account at the bottom. The `key` closes the menus and dialogs of
 * the previous server.
 */
export const ChannelSidebar = (props: ChannelSidebarProps) => <ServerColumn key={props.relayUrl} {...props} />;

const stay = () => {};

function ServerColumn({ onNavigate = stay, relayUrl }: ChannelSidebarProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { joinButton } = useGroupParts();
  const { data: info } = useRelayInfo(relayUrl);
  const listing = useRelayGroups(relayUrl);
  useNewGroups(relayUrl);
  const groupIds = (listing.data ?? []).map(({ id }) => id);
  const { byGroup } = useGroupUnread(relayUrl, groupIds);
  const { markRead } = useReadMarker();
  const [open, setOpen] = useState<'menu' | 'create' | 'identity'>();
  const close = () => setOpen(undefined);
  const markGroupRead = (groupId: string) => {
    const latest = byGroup.get(groupId)?.latest;
    if (latest) markRead(groupReadKey(relayUrl, groupId), latest);
  };
  const markAllRead = () => [...byGroup.keys()].forEach(markGroupRead);
  return (
    <>
      <ChannelSidebarView
        titleIcon={<ServerAvatar relayUrl={relayUrl} className="size-7" />}
        title={
          <ServerTitle
            relayUrl={relayUrl}
            isOpen={open === 'menu'}
            onToggle={() => setOpen(open === 'menu' ? undefined : 'menu')}
          />
        }
        titleExpansion={
          open === 'menu' && (
            <ServerMenu
              relayUrl={relayUrl}
              onMarkAllRead={byGroup.size > 0 ? markAllRead : undefined}
              onCreateChannel={() => setOpen('create')}
              onIdentity={() => setOpen('identity')}
              onRefresh={() => void listing.refetch()}
              onClose={() => setOpen((now) => (now === 'menu' ? undefined : now))}
            />
          )
        }
        banner={info?.banner && <GroupBannerImage src={info.banner} className="size-full object-cover" />}
        addChannelLabel={formatMessage(MESSAGES.createChannel)}
        onAddChannel={user ? () => setOpen('create') : undefined}
        preChannels={user && <InboxRow {...{ groupIds, relayUrl }} onSelect={onNavigate} />}
        footer={
          <footer className="border-t border-chrome-divider px-2 pt-1.5 pb-[calc(0.5rem+env(safe-area-inset-bottom))]">
            <CallBarSlot />
            {user ? <AccountArea /> : <div className="grid py-1">{joinButton}</div>}
          </footer>
        }
        className="swipes:w-auto swipes:flex-1 swipes:border-r-0"
      >
        <GroupList {...{ listing, relayUrl, markGroupRead }} unread={byGroup} onSelect={onNavigate} />
      </ChannelSidebarView>
      <CreateGroupDialog relayUrl={relayUrl} open={open === 'create'} onOpenChange={(isOpen) => !isOpen && close()} />
      <ServerIdentityDialog
        relayUrl={relayUrl}
        open={open === 'identity'}
        onOpenChange={(isOpen) => !isOpen && close()}
      />
    </>
  );
}

interface ServerTitleProps {
  readonly relayUrl: RelayUrl;
  /** Whether the menu is open. */
  readonly isOpen: boolean;
  readonly onToggle: () => void;
}

/** The server's name, which opens its menu. */
function ServerTitle({ isOpen, onToggle, relayUrl }: ServerTitleProps) {
  const { formatMessage } = useAppIntl();
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={onToggle}
      className="flex h-11 w-full items-center gap-2.5 text-start"
    >
      <span className="truncate">{useServerName(relayUrl)}</span>
      <span className="sr-only">{formatMessage(MESSAGES.serverMenu)}</span>
      <ChevronDown
        className={cn(
          'size-3.5 stroke-2 text-muted-foreground transition-transform duration-200',
          isOpen && 'rotate-180',
        )}
      />
    </button>
  );
}

interface InboxRowProps {
  readonly relayUrl: RelayUrl;
  readonly groupIds: readonly string[];
  readonly onSelect: () => void;
}

function InboxRow({ groupIds, onSelect, relayUrl }: InboxRowProps) {
  const { formatMessage } = useAppIntl();
  const { unreadCount: count } = useRelayInbox(relayUrl, groupIds);
  return (
    <ColumnRow
      to={buildRoutePath({ kind: 'nip29', relayUrl, pane: 'inbox' })}
      icon={<AtSign aria-hidden />}
      name={formatMessage(MESSAGES.inbox)}
      isCurrent={false}
      isUnread={count > 0}
      mark={
        count > 0 && (
          <MentionBadge label={formatMessage(MESSAGES.unreadMentions, { count })}>
            {Math.min(count, MAX_SHOWN_COUNT)}
          </MentionBadge>
        )
      }
      onSelect={onSelect}
    />
  );
}
