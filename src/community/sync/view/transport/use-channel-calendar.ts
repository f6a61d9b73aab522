import { useMemo } from 'react';
import {
  dedupeCalendarEvents,
  parseCalendarEvent,
  tallyRsvps,
} from '#src/chat/timeline/fold/events/calendar-events.ts';
import type {
  CalendarEntry,
  ChannelCalendar,
  MessageCalendar,
  RsvpEntry,
  RsvpStatus,
  TimelineMessage,
} from '#src/chat/timeline/fold/types.ts';
import { StableResults } from '../stable-results.ts';
import { calendarEventOf, calendarEventRemoval, rsvpTo } from '../../send/channel-writes.ts';
import type { SendInChannel } from './use-message-details.ts';

interface CalendarSource {
  readonly event: CalendarEntry;
  readonly rsvps: readonly RsvpEntry[];
  readonly viewer: string | undefined;
  readonly canRsvp: boolean;
}

export interface ChannelCalendarSource {
  readonly events: readonly TimelineMessage[];
  /** By the event. */
  readonly rsvps: ReadonlyMap<string, readonly RsvpEntry[]>;
  readonly viewer: string | undefined;
  readonly canModerate: boolean;
  readonly canWrite: boolean;
  readonly send: SendInChannel;
}

interface CalendarView {
  readonly calendar: ChannelCalendar;
  /** For the message that announces the event. */
  readonly calendarFor: (message: TimelineMessage | undefined) => MessageCalendar | undefined;
}

/** The events of a channel, and who comes. */
export function useChannelCalendar(source: ChannelCalendarSource): CalendarView {
  const { canModerate, canWrite: canRsvp, events, rsvps, send, viewer } = source;
  const answer = useMemo(
    () => (entry: CalendarEntry, status: RsvpStatus) => void send(rsvpTo(entry, status)).catch(() => {}), // It shows as not given.
    [send],
  );
  const known = useMemo(
    () =>
      new StableResults<CalendarSource, MessageCalendar>((_, source) => ({
        event: source.event,
        tally: tallyRsvps(source.rsvps, source.viewer),
        canRsvp: source.canRsvp,
        isSettingRsvp: false,
        setRsvp: (status) => answer(source.event, status),
      })),
    [answer],
  );
  return {
    calendar: {
      events: dedupeCalendarEvents(events),
      canModerate,
      canRsvp,
      isSaving: false,
      isSettingRsvp: false,
      save: async (input) => send(calendarEventOf(input)),
      remove: async (entry) => send(calendarEventRemoval(entry)),
      rsvpsFor: ({ event }) => tallyRsvps(rsvps.get(event.id) ?? [], viewer),
      setRsvp: answer,
    },
    calendarFor: (message) => {
      const event = message && parseCalendarEvent(message);
      return event && known.get(event.event.id, { event, rsvps: rsvps.get(event.event.id) ?? [], viewer, canRsvp });
    },
  };
}
