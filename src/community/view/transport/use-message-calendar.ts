import { useMemo } from 'react';
import { dedupeCalendarEvents, editionsOf, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry, MessageCalendar, RsvpEntry, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { StableResults } from '#src/core/stable-results.ts';
import type { ChannelCalendarSource } from './channel-calendar.ts';
import { sendRsvp } from './send-rsvp.ts';

interface CalendarSource {
  readonly event: CalendarEntry;
  readonly rsvps: readonly RsvpEntry[];
  readonly viewer: string | undefined;
  readonly canRsvp: boolean;
}

/** The current version of an event announced in a message, with its responses. */
export function useMessageCalendar({
  canWrite: canRsvp,
  events,
  rsvps,
  send,
  viewer,
}: ChannelCalendarSource): NonNullable<TimelineTransport['calendarFor']> {
  const known = useMemo(
    () =>
      new StableResults<CalendarSource, MessageCalendar>((_, source) => ({
        event: source.event,
        tally: tallyRsvps(source.rsvps, source.viewer),
        canRsvp: source.canRsvp,
        isSettingRsvp: false,
        setRsvp: (status) => void sendRsvp(send, source.event, status),
      })),
    [send],
  );
  return (id) => {
    const message = events.find((each) => each.id === id);
    const editions = message ? editionsOf(message, events) : [];
    const [event] = dedupeCalendarEvents(editions);
    const answers = editions.flatMap((each) => rsvps.get(each.id) ?? []);
    return event && known.get(id, { event, rsvps: answers, viewer, canRsvp });
  };
}
