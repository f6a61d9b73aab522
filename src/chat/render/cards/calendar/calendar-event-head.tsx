import { Calendar, CalendarClock, MapPin } from 'lucide-react';
import type { ReactNode } from 'react';
import { CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { isCalendarEventCurrent } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry } from '#src/chat/timeline/fold/types.ts';
import { formatCalendarTime } from './format-calendar-time.ts';
import { useEventClock } from './use-event-clock.ts';

interface CalendarEventHeadProps {
  readonly event: CalendarEntry;
  /** The title and a small line beside it. */
  readonly children: ReactNode;
}

/** The icon, title, time and location of a calendar event. */
export function CalendarEventHead({ event, children }: CalendarEventHeadProps) {
  const { kind, location } = event;
  const isCurrent = isCalendarEventCurrent(event, useEventClock([event]));
  const Icon = kind === CALENDAR_TIME_KIND ? CalendarClock : Calendar;
  return (
    <div className="flex gap-3 text-start">
      <span
        className={cn(
          'grid size-10 flex-none place-items-center rounded-md',
          isCurrent ? 'bg-primary/15 text-primary' : 'bg-wash text-muted-foreground',
        )}
      >
        <Icon aria-hidden className="size-5" />
      </span>
      <div className="min-w-0 flex-1">
        {children}
        <div className="text-sm text-muted-foreground">{formatCalendarTime(event)}</div>
        {location && (
          <div className="flex items-center gap-1 text-sm text-muted-foreground">
            <MapPin aria-hidden className="size-3.5 flex-none stroke-2" />
            <bdi className="truncate">{location}</bdi>
          </div>
        )}
      </div>
    </div>
  );
}
