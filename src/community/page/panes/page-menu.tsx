import { BookOpen, CalendarDays, CalendarPlus, MessageSquare, MessagesSquare, UserRoundPlus } from 'lucide-react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { ChatHeaderMenuItems } from '#src/chat/timeline/panels/header/chat-header-menu-items.tsx';
import { useMembersVisible } from '#src/chat/timeline/panels/members/use-members-visible.ts';
import { ChatHeaderMenuTrigger, useMenuFocus } from '#src/chat/timeline/room/chat-header-menu.tsx';
import { ChooseMenuItem } from '#src/community/features/choosing/choose-button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { isForum, isForumView, toggleForumAsChat, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { channelCalendarOf } from '#src/community/view/transport/channel-calendar.ts';
import { CreateEventDialog } from '../calendar/create-event-part.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { MuteChannelItem } from '../channel/mute-channel-item.tsx';
import { useChannelPanel } from '../channels/use-channel-panel.ts';
import { PinsMenuItem } from '../pins/pins-toggle.tsx';
import { useOpenSearch } from '../search/use-open-search.ts';
import { PauseMenuItems } from './pause-menu-items.tsx';

const MESSAGES = messageDescriptorMap({
  events: { id: 'tavrinePage.header.events', defaultMessage: 'Events' },
  showEvents: { id: 'tavrinePage.header.showEvents', defaultMessage: 'Show events' },
  hideEvents: { id: 'tavrinePage.header.hideEvents', defaultMessage: 'Hide events' },
  scheduleEvent: { id: 'tavrinePage.menu.scheduleEvent', defaultMessage: 'Schedule an event' },
  addMembers: { id: 'tavrinePage.menu.addMembers', defaultMessage: 'Add members' },
  definitions: { id: 'definitions.title', defaultMessage: 'Definitions' },
  invitePeople: { id: 'tavrinePage.communityMenu.invitePeople', defaultMessage: 'Invite people' },
  viewAsChat: { id: 'tavrinePage.menu.viewAsChat', defaultMessage: 'View as chat' },
  viewAsPosts: { id: 'tavrinePage.menu.viewAsPosts', defaultMessage: 'View as posts' },
});

/** The panes with messages offer the glossary. */
const HAVE_WORDS: ReadonlySet<string> = new Set(['channel', 'dialogs', 'all']);

/** The menu for the current pane or channel. */
export function PageMenu() {
  const { formatMessage } = useAppIntl();
  const { can, channel: lastChannel, control, isDissolved, me, view } = useCommunityPage();
  const channel = view === 'channel' ? lastChannel : undefined;
  const open = useOpenPageDialog();
  const isDesktop = useIsDesktop();
  const { calendar, showEvents, showsEvents } = useShownCalendar();
  const eventsToggle = showsEvents ? MESSAGES.hideEvents : MESSAGES.showEvents;
  const { updateConfig } = useAppContext();
  const membersVisible = useMembersVisible();
  const { addableRoles } = useChannelPanel(channel);
  // A new private channel has no role that gives access yet, so the first members are added by permissions.
  const needsRules = channel?.isPrivate && addableRoles.length === 0 && can.manageRoles && control?.rankedRoster;
  const search = useOpenSearch();
  const { afterClose, onCloseAutoFocus } = useMenuFocus();
  const forumAsChat = useForumAsChat();
  const hasPosts = channel !== undefined && isForumView(channel, forumAsChat);
  const hasEvents = calendar !== undefined && calendar.events.length > 0;
  return (
    <>
      {hasEvents && isDesktop && (
        <ChatHeaderIconButton
          icon={CalendarDays}
          label={formatMessage(eventsToggle)}
          tooltip={formatMessage(MESSAGES.events)}
          pressed={showsEvents}
          onClick={() => showEvents(!showsEvents)}
        />
      )}
      <DropdownMenu>
        <ChatHeaderMenuTrigger />
        <DropdownMenuContent align="end" className="w-56" onCloseAutoFocus={onCloseAutoFocus}>
          <ChooseMenuItem />
          <PinsMenuItem />
          {hasEvents && !isDesktop && (
            <DropdownMenuItem onSelect={() => showEvents(!showsEvents)}>
              <CalendarDays />
              {formatMessage(eventsToggle)}
            </DropdownMenuItem>
          )}
          {view !== 'topics' && (
            <ChatHeaderMenuItems
              onSearch={search && afterClose(search.open)}
              membersVisible={membersVisible}
              onToggleMembers={() => updateConfig((config) => ({ ...config, memberListVisible: !membersVisible }))}
              onMembers={() => open({ kind: 'members' })}
            />
          )}
          {calendar?.canModerate && !hasEvents && (
            <DropdownMenuItem {...wayTo(CreateEventDialog)} onSelect={() => open({ kind: 'event', calendar })}>
              <CalendarPlus />
              {formatMessage(MESSAGES.scheduleEvent)}
            </DropdownMenuItem>
          )}
          {channel && (addableRoles.length > 0 || needsRules) && !isDissolved && (
            <DropdownMenuItem
              onSelect={() =>
                open(
                  needsRules
                    ? {
                        kind: 'permissions',
                        scope: { kind: 'channel', idHex: channel.idHex, name: channel.name },
                        letsIn: true,
                      }
                    : { kind: 'addChannelMembers', channel },
                )
              }
            >
              <UserRoundPlus />
              {formatMessage(MESSAGES.addMembers)}
            </DropdownMenuItem>
          )}
          {me && HAVE_WORDS.has(view) && (
            <DropdownMenuItem onSelect={() => open({ kind: 'definitions' })}>
              <BookOpen />
              {formatMessage(MESSAGES.definitions)}
            </DropdownMenuItem>
          )}
          {me && !isDissolved && (
            <DropdownMenuItem onSelect={() => open({ kind: 'invite' })}>
              <UserRoundPlus />
              {formatMessage(MESSAGES.invitePeople)}
            </DropdownMenuItem>
          )}
          {channel && isForum(channel) && (
            <DropdownMenuItem onSelect={() => toggleForumAsChat(channel.idHex)}>
              {hasPosts ? <MessageSquare /> : <MessagesSquare />}
              {formatMessage(hasPosts ? MESSAGES.viewAsChat : MESSAGES.viewAsPosts)}
            </DropdownMenuItem>
          )}
          {me && channel && <MuteChannelItem channelId={channel.idHex} />}
          {can.manageChannels && !isDissolved && <PauseMenuItems />}
        </DropdownMenuContent>
      </DropdownMenu>
    </>
  );
}

/** Forums have no calendar. */
function useShownCalendar() {
  const { channel } = useCommunityPage();
  const [{ areEventsOpen = false }, setTools, source] = useChannelTools() ?? [{}, () => {}];
  return {
    calendar: source && !isForum(channel) ? channelCalendarOf(source) : undefined,
    showsEvents: areEventsOpen,
    showEvents: (areShown: boolean) => setTools((tools) => ({ ...tools, areEventsOpen: areShown })),
  };
}
