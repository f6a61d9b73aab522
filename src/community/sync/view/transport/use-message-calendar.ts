import { useMemo } from 'react';
import { parseCalendarEvent, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type {
  CalendarEntry,
  MessageCalendar,
  RsvpEntry,
  TimelineMessage,
  TimelineTransport,
} from '#src/chat/timeline/fold/types.ts';
import { StableResults } from '../stable-results.ts';
import { rsvpTo } from '../../send/channel-writes.ts';
import type { ChannelCalendarSource } from './use-channel-calendar.ts';

interface CalendarSource {
  readonly event: CalendarEntry;
  readonly rsvps: readonly RsvpEntry[];
  readonly viewer: string | undefined;
  readonly canRsvp: boolean;
}

/** The event that a message announces, with those who come. */
export function useMessageCalendar(
  { canWrite: canRsvp, rsvps, send, viewer }: Omit<ChannelCalendarSource, 'events' | 'canModerate'>,
  messages: ReadonlyMap<string, TimelineMessage>,
): NonNullable<TimelineTransport['calendarFor']> {
  const known = useMemo(
    () =>
      new StableResults<CalendarSource, MessageCalendar>((_, source) => ({
        event: source.event,
        tally: tallyRsvps(source.rsvps, source.viewer),
        canRsvp: source.canRsvp,
        isSettingRsvp: false,
        setRsvp: (status) => void send(rsvpTo(source.event, status)).catch(() => {}), // It shows as not given.
      })),
    [send],
  );
  return (id) => {
    const message = messages.get(id);
    const event = message && parseCalendarEvent(message);
    return event && known.get(id, { event, rsvps: rsvps.get(id) ?? [], viewer, canRsvp });
  };
}
