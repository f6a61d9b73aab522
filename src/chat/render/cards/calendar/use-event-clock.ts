import { useTimeUntil } from '#src/chat/timeline/message/row/use-time-until.ts';
import { isCalendarEventCurrent } from '#src/chat/timeline/fold/events/calendar-events.ts';
import type { CalendarEntry } from '#src/chat/timeline/fold/types.ts';

const MINUTE_MS = 60_000;

/** The current time in Unix seconds. Updates every minute while at least one of the events hasn't ended. */
export function useEventClock(events: readonly CalendarEntry[]): number {
  const canEnd = (timeMs: number) => events.some((event) => isCalendarEventCurrent(event, timeMs / 1000));
  return useTimeUntil((timeMs) => (canEnd(timeMs) ? MINUTE_MS : undefined)) / 1000;
}
