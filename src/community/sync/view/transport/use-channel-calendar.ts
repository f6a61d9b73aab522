import { dedupeCalendarEvents, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { ChannelCalendar, RsvpEntry, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { calendarEventOf, calendarEventRemoval, rsvpTo } from '../../send/channel-writes.ts';
import type { SendInChannel } from './use-message-details.ts';

export interface ChannelCalendarSource {
  readonly events: readonly TimelineMessage[];
  /** By the event. */
  readonly rsvps: ReadonlyMap<string, readonly RsvpEntry[]>;
  readonly viewer: string | undefined;
  readonly canModerate: boolean;
  readonly canWrite: boolean;
  readonly send: SendInChannel;
}

/** The events of a channel, and who comes. */
export function useChannelCalendar(source: ChannelCalendarSource): ChannelCalendar {
  const { canModerate, canWrite: canRsvp, events, rsvps, send, viewer } = source;
  return {
    events: dedupeCalendarEvents(events),
    canModerate,
    canRsvp,
    isSaving: false,
    isSettingRsvp: false,
    save: async (input) => send(calendarEventOf(input)),
    remove: async (entry) => send(calendarEventRemoval(entry)),
    rsvpsFor: ({ event }) => tallyRsvps(rsvps.get(event.id) ?? [], viewer),
    setRsvp: (entry, status) => void send(rsvpTo(entry, status)).catch(() => {}), // It shows as not given.
  };
}
