import { Calendar, CalendarClock, CalendarDays, Pencil, Plus, Trash2, X, type LucideIcon } from 'lucide-react';
import { useState } from 'react';
import { CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { CalendarEventDialog } from '#src/chat/render/cards/calendar/calendar-event-dialog.tsx';
import { formatCalendarTime } from '#src/chat/render/cards/calendar/format-calendar-time.ts';
import { useEventClock } from '#src/chat/render/cards/calendar/use-event-clock.ts';
import { isCalendarEventCurrent } from '../../fold/events/calendar-events.ts';
import type { CalendarEntry, ChannelCalendar } from '../../fold/types.ts';

const MESSAGES = messageDescriptorMap({
  events: { id: 'calendarEventsBar.events', defaultMessage: 'Events' },
  newEvent: { id: 'calendarEventsBar.newEvent', defaultMessage: 'New event' },
  close: { id: 'calendarEventsBar.close', defaultMessage: 'Close events' },
  emptyModerator: {
    id: 'calendarEventsBar.emptyModerator',
    defaultMessage: 'No events scheduled. Create one above.',
  },
  empty: { id: 'calendarEventsBar.empty', defaultMessage: 'No events scheduled.' },
  rsvp: { id: 'calendarEventsBar.rsvp', defaultMessage: 'RSVP' },
  editEvent: { id: 'createEventDialog.editTitle', defaultMessage: 'Edit event' },
  deleteEvent: { id: 'calendarEventsBar.deleteEvent', defaultMessage: 'Delete event' },
});

export interface CalendarEventsBarProps {
  readonly open: boolean;
  readonly calendar: ChannelCalendar;
  /** The signed-in user's public key: only its author can edit an event. */
  readonly viewer: string | undefined;
  readonly onClose: () => void;
  readonly onCreate: () => void;
  readonly onEdit: (event: CalendarEntry) => void;
  readonly onDelete: (event: CalendarEntry) => void;
}

/** The calendar events of a conversation, shown above it: upcoming ones first. */
export function CalendarEventsBar({ calendar, open, viewer, ...on }: CalendarEventsBarProps) {
  const { formatMessage } = useAppIntl();
  const [chosenKey, setChosenKey] = useState<string>();
  const { canModerate, events } = calendar;
  const nowSecs = useEventClock(events);
  const current = events.filter((event) => isCalendarEventCurrent(event, nowSecs));
  const past = events.filter((event) => !current.includes(event)).toReversed();
  return (
    <section
      aria-label={formatMessage(MESSAGES.events)}
      inert={!open}
      className={cn(
        'grid flex-none grid-rows-[0fr] opacity-0 transition-[grid-template-rows,opacity] duration-300 ease-out',
        open && 'grid-rows-[1fr] opacity-100',
      )}
    >
      <div className="flex max-h-80 min-h-0 flex-col overflow-hidden">
        <header className="flex flex-none items-center gap-2 px-4 pt-2 pb-1 swipes:px-3">
          <CalendarDays aria-hidden className="text-muted-foreground" />
          <h2 className="ms-1 me-auto font-semibold">{formatMessage(MESSAGES.events)}</h2>
          {canModerate && (
            <Button size="small" icon={<Plus className="size-4" />} onClick={on.onCreate}>
              {formatMessage(MESSAGES.newEvent)}
            </Button>
          )}
          <IconButton label={formatMessage(MESSAGES.close)} onClick={on.onClose}>
            <X aria-hidden />
          </IconButton>
        </header>
        {events.length === 0 && (
          <p className="px-4 pb-3 text-muted-foreground swipes:px-3">
            {formatMessage(canModerate ? MESSAGES.emptyModerator : MESSAGES.empty)}
          </p>
        )}
        <ul className="max-h-60 min-h-0 overflow-y-auto overscroll-contain px-2 pb-2">
          {[...current, ...past].map((event) => (
            <CalendarEventRow
              key={keyOf(event)}
              event={event}
              isCurrent={current.includes(event)}
              canModerate={canModerate}
              onOpen={() => setChosenKey(keyOf(event))}
              onEdit={event.event.pubkey === viewer ? on.onEdit : undefined}
              onDelete={on.onDelete}
            />
          ))}
        </ul>
        <div className="border-b border-line" />
      </div>
      <CalendarEventDialog
        calendar={calendar}
        event={events.find((event) => keyOf(event) === chosenKey)}
        open={chosenKey !== undefined}
        onOpenChange={(isOpen) => isOpen || setChosenKey(undefined)}
      />
    </section>
  );
}

const keyOf = ({ event, identifier, kind }: CalendarEntry): string => `${kind}:${event.pubkey}:${identifier}`;

export interface CalendarEventRowProps {
  readonly event: CalendarEntry;
  readonly isCurrent: boolean;
  readonly canModerate: boolean;
  readonly onOpen: () => void;
  readonly onEdit: ((event: CalendarEntry) => void) | undefined;
  readonly onDelete: (event: CalendarEntry) => void;
}

function CalendarEventRow({ canModerate, event, isCurrent, onDelete, onEdit, onOpen }: CalendarEventRowProps) {
  const { formatMessage } = useAppIntl();
  const Glyph = event.kind === CALENDAR_TIME_KIND ? CalendarClock : Calendar;
  return (
    <li className="group flex flex-wrap items-center justify-end gap-1 rounded-md px-2 hover:bg-wash swipes:px-1">
      <button
        type="button"
        className="flex min-w-0 flex-[1_1_14rem] items-center gap-3 py-1.5 text-start"
        onClick={onOpen}
      >
        <Glyph aria-hidden className={cn('size-4.5 flex-none', isCurrent ? 'text-warning' : 'text-muted-foreground')} />
        <span className="min-w-0">
          <span dir="auto" className={cn('line-clamp-2 font-medium', !isCurrent && 'text-muted-foreground')}>
            {event.title}
          </span>
          <span className="num block text-sm text-muted-foreground">{formatCalendarTime(event)}</span>
        </span>
      </button>
      <span className="flex flex-none items-center gap-1">
        {onEdit && <RowAction icon={Pencil} label={formatMessage(MESSAGES.editEvent)} onClick={() => onEdit(event)} />}
        {canModerate && (
          <RowAction icon={Trash2} label={formatMessage(MESSAGES.deleteEvent)} onClick={() => onDelete(event)} />
        )}
        <Button size="small" onClick={onOpen}>
          {formatMessage(MESSAGES.rsvp)}
        </Button>
      </span>
    </li>
  );
}

interface RowActionProps {
  readonly icon: LucideIcon;
  readonly label: string;
  readonly onClick: () => void;
}

/** Visible while the pointer or focus is on the row; always visible on touch screens. */
const RowAction = ({ icon: Icon, ...button }: RowActionProps) => (
  <IconButton className="pointer-fine:not-group-focus-within:not-group-hover:opacity-0" {...button}>
    <Icon aria-hidden className="size-4" />
  </IconButton>
);
