import { CALENDAR_TIME_KIND } from '#src/core/nostr/kinds.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLocale, translate } from '#src/i18n/translate.ts';
import type { CalendarEntry } from '#src/chat/timeline/fold/types.ts';

const MESSAGES = messageDescriptorMap({
  dateTime: { id: 'nip29.calendar.dateTime', defaultMessage: '{date}, {time}' },
  range: { id: 'nip29.calendar.range', defaultMessage: '{start} – {end}' },
  allDay: { id: 'nip29.calendar.allDay', defaultMessage: '{date} · All day' },
});

const DATE = { weekday: 'short', month: 'short', day: 'numeric' } as const;
const TIME = { hour: 'numeric', minute: '2-digit' } as const;
const DAY_MS = 86_400_000;

/** The time of an event in the reader's time zone; for all-day events the dates as written. */
export function formatCalendarTime({ kind, start, end }: Pick<CalendarEntry, 'kind' | 'start' | 'end'>): string {
  return kind === CALENDAR_TIME_KIND ? formatTimes(start, end) : formatDays(start, end);
}

function formatTimes(startSecs: string, endSecs: string | undefined): string {
  const start = new Date(Number(startSecs) * 1000);
  const end = new Date(Number(endSecs || Number.NaN) * 1000);
  const moment = (date: Date) => translate(MESSAGES.dateTime, { date: format(date, DATE), time: format(date, TIME) });
  if (!isDate(end)) return moment(start);
  const isSameDay = start.toDateString() === end.toDateString();
  return translate(MESSAGES.range, { start: moment(start), end: isSameDay ? format(end, TIME) : moment(end) });
}

function formatDays(firstDate: string, endDate: string | undefined): string {
  const first = new Date(`${firstDate}T00:00:00Z`);
  // `end` is exclusive.
  const last = new Date(Date.parse(`${endDate}T00:00:00Z`) - DAY_MS);
  const day = (date: Date) => format(date, { ...DATE, timeZone: 'UTC' });
  if (!isDate(last) || last <= first) return translate(MESSAGES.allDay, { date: day(first) });
  return translate(MESSAGES.range, { start: day(first), end: day(last) });
}

const isDate = (date: Date): boolean => !Number.isNaN(date.getTime());

/** Returns an empty string for invalid dates. */
const format = (date: Date, options: Intl.DateTimeFormatOptions): string =>
  isDate(date) ? new Intl.DateTimeFormat(currentLocale(), options).format(date) : '';
