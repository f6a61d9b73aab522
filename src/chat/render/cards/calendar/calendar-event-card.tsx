import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { QUOTE_SKIP } from '#src/chat/timeline/dom-attributes.ts';
import { isCalendarEventCurrent } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { MessageCalendar } from '#src/chat/timeline/fold/types.ts';
import { CalendarEventHead } from './calendar-event-head.tsx';
import { useEventClock } from './use-event-clock.ts';
import { RsvpPanel } from './rsvp-panel.tsx';

const MESSAGES = messageDescriptorMap({
  event: { id: 'calendarEventCard.event', defaultMessage: 'Event' },
  past: { id: 'calendarEventCard.pastEvent', defaultMessage: 'Past event' },
});

interface CalendarEventCardProps {
  readonly calendar: MessageCalendar;
  /** The card is inside a quote, which already has a border. */
  readonly isFramed?: boolean;
}

/** A calendar event with its participants. */
export function CalendarEventCard({ calendar, isFramed = false }: CalendarEventCardProps) {
  const { canRsvp, event, isSettingRsvp, setRsvp, tally } = calendar;
  const { formatMessage } = useAppIntl();
  const isCurrent = isCalendarEventCurrent(event, useEventClock([event]));
  const description = event.description.trim();
  return (
    <div
      role="group"
      {...{ [QUOTE_SKIP]: '' }}
      aria-label={event.title}
      className={cn(
        'grid grid-cols-[minmax(0,1fr)] gap-2.5 text-ui',
        !isFramed && 'my-1 max-w-md rounded-lg border border-line bg-card p-3',
      )}
    >
      <CalendarEventHead event={event}>
        <div className="text-xs text-muted-foreground">{formatMessage(isCurrent ? MESSAGES.event : MESSAGES.past)}</div>
        <div dir="auto" className="line-clamp-2 font-semibold wrap-anywhere">
          {event.title}
        </div>
      </CalendarEventHead>
      {description && (
        <div dir="auto" className="line-clamp-4 wrap-anywhere whitespace-pre-line">
          {description}
        </div>
      )}
      <RsvpPanel tally={tally} canRsvp={canRsvp && isCurrent} isSettingRsvp={isSettingRsvp} onSet={setRsvp} />
    </div>
  );
}
