// The form state of an event, in the user's time zone, and its conversion to a calendar event.
import { parsePickerValue, toDateTimeValue, toDateValue } from '#src/shell/ui/calendar/picker-values.ts';
import type { CalendarEntry, CalendarEventInput } from '#src/chat/timeline/fold/types.ts';
import { CALENDAR_DATE_KIND, CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';

export interface EventForm {
  /** Uses whole days instead of times. */
  readonly isAllDay: boolean;
  readonly title: string;
  readonly description: string;
  readonly location: string;
  readonly tags: string;
  /** In minutes, in the format of the date pickers. Empty for none, like the days below. */
  readonly start: string;
  readonly end: string;
  readonly firstDay: string;
  readonly lastDay: string;
}

const HOUR_MS = 3_600_000;

/** Starts at the next full hour and lasts for one. */
export function newEventForm(nowMs: number): EventForm {
  const start = new Date(nowMs);
  start.setMinutes(0, 0, 0);
  return {
    isAllDay: false,
    title: '',
    description: '',
    location: '',
    tags: '',
    start: minuteAt(start.getTime() + HOUR_MS),
    end: minuteAt(start.getTime() + 2 * HOUR_MS),
    firstDay: '',
    lastDay: '',
  };
}

export function formOf({ description, end, hashtags, kind, location = '', start, title }: CalendarEntry): EventForm {
  const isAllDay = kind === CALENDAR_DATE_KIND;
  const minute = (secs: string | undefined) => (!isAllDay && secs ? minuteAt(Number(secs) * 1000) : '');
  return {
    isAllDay,
    title,
    description,
    location,
    tags: hashtags.join(' '),
    start: minute(start),
    end: minute(end),
    firstDay: isAllDay ? start : '',
    lastDay: isAllDay && end ? dayBeside(end, -1) : '',
  };
}

/** Moving the start keeps the duration, which is at least an hour. */
export function withStart(form: EventForm, start: string): EventForm {
  const [startMs, oldStartMs, oldEndMs] = [start, form.start, form.end].map(momentOf);
  if (startMs === undefined) return { ...form, start };
  if (oldEndMs === undefined) return { ...form, start, end: minuteAt(startMs + HOUR_MS) };
  const lengthMs = oldStartMs === undefined ? HOUR_MS : Math.max(HOUR_MS, oldEndMs - oldStartMs);
  const moves = oldStartMs !== undefined || oldEndMs <= startMs;
  return { ...form, start, end: moves ? minuteAt(startMs + lengthMs) : form.end };
}

export const withFirstDay = (form: EventForm, firstDay: string): EventForm => ({
  ...form,
  firstDay,
  lastDay: form.lastDay < firstDay ? '' : form.lastDay,
});

export const isFilledIn = ({ firstDay, isAllDay, start, title }: EventForm): boolean =>
  title.trim() !== '' && (isAllDay ? firstDay : start) !== '';

/** Returns a reason if the event can't be planned. */
export function planEvent(
  form: EventForm,
  identifier: string,
  timeZone: string,
): CalendarEventInput | 'no-start' | 'ends-early' {
  const location = form.location.trim();
  const texts = {
    identifier,
    title: form.title.trim(),
    description: form.description.trim(),
    ...(location && { location }),
    hashtags: form.tags.split(/[\s,#]+/).filter(Boolean),
  };
  if (form.isAllDay) {
    const { firstDay, lastDay } = form;
    if (lastDay && lastDay < firstDay) return 'ends-early';
    // In a calendar event, the end date is exclusive.
    return { ...texts, kind: CALENDAR_DATE_KIND, start: firstDay, ...(lastDay && { end: dayBeside(lastDay, 1) }) };
  }
  const [start, end] = [form.start, form.end].map(secondsOf);
  if (start === undefined) return 'no-start';
  if (end !== undefined && end < start) return 'ends-early';
  return {
    ...texts,
    kind: CALENDAR_TIME_KIND,
    start: String(start),
    ...(end !== undefined && { end: String(end) }),
    startTzid: timeZone,
  };
}

const momentOf = (text: string): number | undefined => parsePickerValue(text)?.getTime();

function secondsOf(text: string): number | undefined {
  const ms = momentOf(text);
  return ms === undefined ? undefined : Math.floor(ms / 1000);
}

const minuteAt = (ms: number): string => toDateTimeValue(new Date(ms));

function dayBeside(day: string, days: number): string {
  const date = parsePickerValue(day);
  if (!date) return '';
  date.setDate(date.getDate() + days);
  return toDateValue(date);
}
