import type { EventId } from '#src/core/contracts/ids.ts';
import { dedupeCalendarEvents, editionsOf, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry, ChannelCalendar, RsvpEntry, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { SendInChannel } from './use-message-details.ts';
import { sendRsvp } from './send-rsvp.ts';

export interface ChannelCalendarSource {
  /** Includes all editions of each event. */
  readonly events: readonly TimelineMessage[];
  /** By the id of the edition to which they respond. */
  readonly rsvps: ReadonlyMap<string, readonly RsvpEntry[]>;
  readonly viewer: string | undefined;
  readonly canModerate: boolean;
  readonly canWrite: boolean;
  readonly send: SendInChannel;
  /** The same function as for messages: deleting others' messages requires citing the permission. */
  readonly deleteMessage: (id: EventId) => Promise<void>;
}

/** The events of a channel and their responses. */
export function channelCalendarOf(source: ChannelCalendarSource): ChannelCalendar {
  const { canModerate, canWrite: canRsvp, deleteMessage, events, rsvps, send, viewer } = source;
  const remove = async ({ event }: CalendarEntry) => {
    // The latest edition is deleted last, so that no older one takes its place.
    const editions = editionsOf(event, events).toSorted((a, b) => a.created_at - b.created_at);
    for (const { id } of editions) await deleteMessage(id as EventId);
  };
  return {
    events: dedupeCalendarEvents(events),
    canModerate,
    canRsvp,
    isSaving: false,
    isSettingRsvp: false,
    save: async (input, previous) => {
      await send((writes) => writes.calendarEventOf(input, previous));
      // All-day and timed events have different kinds, so one doesn't replace the other.
      if (previous && previous.kind !== input.kind) await remove(previous);
    },
    remove,
    rsvpsFor: ({ event }) =>
      tallyRsvps(
        editionsOf(event, events).flatMap(({ id }) => rsvps.get(id) ?? []),
        viewer,
      ),
    setRsvp: (entry, status) => void sendRsvp(send, entry, status),
  };
}
