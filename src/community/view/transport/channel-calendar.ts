import type { EventId } from '#src/core/contracts/ids.ts';
import { dedupeCalendarEvents, editionsOf, tallyRsvps } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry, ChannelCalendar, RsvpEntry, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { SendInChannel } from './use-message-details.ts';

export interface ChannelCalendarSource {
  /** All editions of each. */
  readonly events: readonly TimelineMessage[];
  /** By the edition that they answer. */
  readonly rsvps: ReadonlyMap<string, readonly RsvpEntry[]>;
  readonly viewer: string | undefined;
  readonly canModerate: boolean;
  readonly canWrite: boolean;
  readonly send: SendInChannel;
  /** Like any other message: whoever deletes what others have written has to name the right to it. */
  readonly deleteMessage: (id: EventId) => Promise<void>;
}

/** The events of a channel, and who comes. */
export function channelCalendarOf(source: ChannelCalendarSource): ChannelCalendar {
  const { canModerate, canWrite: canRsvp, deleteMessage, events, rsvps, send, viewer } = source;
  const remove = async ({ event }: CalendarEntry) => {
    // The newest goes last: none of the others may take its place.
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
      // An event of whole days never takes the place of one with a time.
      if (previous && previous.kind !== input.kind) await remove(previous);
    },
    remove,
    rsvpsFor: ({ event }) =>
      tallyRsvps(
        editionsOf(event, events).flatMap(({ id }) => rsvps.get(id) ?? []),
        viewer,
      ),
    // Without an answer it shows as not given.
    setRsvp: (entry, status) => void send(({ rsvpTo }) => rsvpTo(entry, status)).catch(() => {}),
  };
}
