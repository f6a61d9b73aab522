import { CalendarDays, NotebookText, Pin } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { CalendarEntry } from '#src/chat/timeline/fold/types.ts';
import { CalendarEventsBar } from '#src/chat/timeline/panels/events/calendar-events-bar.tsx';
import { ChatHeaderIconButton } from '#src/chat/timeline/panels/header/chat-header-icon-button.tsx';
import { CreateEventDialog } from '#src/community/page/calendar/create-event-part.ts';
import { useGroupCalendar } from '../data/use-group-calendar.ts';
import { useGroupPins } from '../messages/use-group-pins.ts';
import { VelkCanvasPanel } from '../workspace/velk-canvas-panel.tsx';
import { VelkChannelView } from '../workspace/velk-channel-view.tsx';
import { GroupChat } from './group-chat.tsx';
import { PinnedMessagesBar } from './pinned-messages-bar.tsx';
import { RoomHeader } from './room-header.tsx';
import type { HeaderControl } from './types.ts';
import type { GroupPageState } from './use-group-page.ts';
import { useRoomSearch } from './use-room-search.ts';

const MESSAGES = messageDescriptorMap({
  connecting: { id: 'groupPage.connecting', defaultMessage: 'Connecting to server' },
  canvas: { id: 'groupPage.canvas', defaultMessage: 'Canvas' },
  pins: { id: 'groupPage.pinnedMessages', defaultMessage: 'Pinned messages' },
  showPins: { id: 'groupPage.showPins', defaultMessage: 'Show pinned messages' },
  hidePins: { id: 'groupPage.hidePins', defaultMessage: 'Hide pinned messages' },
  events: { id: 'groupPage.events', defaultMessage: 'Events' },
  showEvents: { id: 'groupPage.showEvents', defaultMessage: 'Show events' },
  hideEvents: { id: 'groupPage.hideEvents', defaultMessage: 'Hide events' },
  eventNotDeleted: { id: 'groupPage.eventNotDeleted', defaultMessage: "The event wasn't deleted" },
});

export interface GroupRoomProps {
  readonly page: GroupPageState;
  readonly route: Nip29Route;
  /** Uncovers the list of channels on phones. */
  readonly onBack: () => void;
}

/** The open group. Use its id as the `key`. */
export function GroupRoom(props: GroupRoomProps) {
  const { formatMessage } = useAppIntl();
  const search = useRoomSearch();
  const { server } = props.page;
  if (server === 'relay') return <RelayRoom {...props} />;
  if (server === 'workspace') return <WorkspaceRoom {...props} />;
  return (
    <>
      <RoomHeader {...props} search={search} />
      <div role="status" aria-label={formatMessage(MESSAGES.connecting)} className="m-auto">
        <Spinner className="size-6" />
      </div>
    </>
  );
}

function RelayRoom({ onBack, page, route }: GroupRoomProps) {
  const { groupId, isAdmin, isMember, me, relayUrl } = page;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const search = useRoomSearch();
  const { pinnedRefs, unpin } = useGroupPins(relayUrl, groupId);
  const calendar = useGroupCalendar(relayUrl, groupId, isAdmin);
  const [hasPinsOpen, setPinsOpen] = useState(false);
  const [hasEventsOpen, setEventsOpen] = useState(false);
  const [editing, setEditing] = useState<CalendarEntry | 'new'>();
  if (hasPinsOpen && pinnedRefs.length === 0) setPinsOpen(false);

  const pins: HeaderControl = {
    icon: Pin,
    name: formatMessage(MESSAGES.pins),
    label: formatMessage(hasPinsOpen ? MESSAGES.hidePins : MESSAGES.showPins),
    isOpen: hasPinsOpen,
    onToggle: () => setPinsOpen(!hasPinsOpen),
  };
  const events: HeaderControl = {
    icon: CalendarDays,
    name: formatMessage(MESSAGES.events),
    label: formatMessage(hasEventsOpen ? MESSAGES.hideEvents : MESSAGES.showEvents),
    isOpen: hasEventsOpen,
    onToggle: () => setEventsOpen(!hasEventsOpen),
  };
  const removeEvent = (entry: CalendarEntry) =>
    calendar.remove(entry).catch((error: unknown) => toastFailure(formatMessage(MESSAGES.eventNotDeleted), error));
  return (
    <>
      <GroupChat
        {...{ relayUrl, groupId, calendar }}
        focus={route}
        canWrite={me !== undefined && isMember}
        membershipPending={page.isMembershipPending}
        isPerhapsWaiting={page.isPerhapsWaiting}
        canModerate={isAdmin}
        searchQuery={search.query}
        header={
          <RoomHeader
            {...{ onBack, page, search }}
            controls={[
              ...(pinnedRefs.length > 0 ? [pins] : []),
              ...(calendar.events.length > 0 || isAdmin ? [events] : []),
            ]}
          >
            {hasPinsOpen && (
              <PinnedMessagesBar
                {...{ relayUrl, groupId, pinnedRefs }}
                onJump={(messageId) => void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId, messageId }))}
                onUnpin={isAdmin ? (ref) => void unpin(ref) : undefined}
                onClose={() => setPinsOpen(false)}
              />
            )}
            <CalendarEventsBar
              open={hasEventsOpen}
              calendar={calendar}
              viewer={me}
              onClose={() => setEventsOpen(false)}
              onCreate={() => setEditing('new')}
              onEdit={setEditing}
              onDelete={(entry) => void removeEvent(entry)}
            />
          </RoomHeader>
        }
      />
      {editing && (
        <AskedPart onFailure={() => setEditing(undefined)}>
          <CreateEventDialog
            open
            calendar={calendar}
            editing={editing === 'new' ? undefined : editing}
            onOpenChange={(isOpen) => !isOpen && setEditing(undefined)}
          />
        </AskedPart>
      )}
    </>
  );
}

function WorkspaceRoom({ onBack, page }: GroupRoomProps) {
  const { channelType, groupId, isAdmin, isMember, me, relayUrl } = page;
  const { formatMessage } = useAppIntl();
  const search = useRoomSearch();
  const [hasCanvasOpen, setCanvasOpen] = useState(false);
  return (
    <VelkChannelView
      {...{ relayUrl, channelType }}
      channelId={groupId}
      canWrite={me !== undefined && isMember}
      membershipPending={page.isMembershipPending}
      canModerate={isAdmin}
      searchQuery={search.query ?? ''}
      header={
        <RoomHeader
          {...{ onBack, page, search }}
          buttons={
            <ChatHeaderIconButton
              icon={NotebookText}
              label={formatMessage(MESSAGES.canvas)}
              pressed={hasCanvasOpen}
              onClick={() => setCanvasOpen(!hasCanvasOpen)}
            />
          }
        >
          {hasCanvasOpen && (
            <VelkCanvasPanel relayUrl={relayUrl} channelId={groupId} onClose={() => setCanvasOpen(false)} />
          )}
        </RoomHeader>
      }
    />
  );
}
