// Every time that the interface shows. Ages are measured by the relays' clock, so a device whose clock is wrong still
// shows them right. Components pass `now` when an age must stay current: without it the compiler keeps the first result.
import { currentLocale, translate } from '#src/i18n/translate.ts';
import { deviceMs, nowSeconds } from './clock.ts';

const MINUTE = 60;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
const WEEK = 7 * DAY;
const MONTH = 30.44 * DAY;
const YEAR = 365.25 * DAY;

const JUST_NOW = { id: 'formatTime.justNow', defaultMessage: 'just now' };
const SHORT_AGO = { id: 'formatTime.shortAgo', defaultMessage: '{time} ago' };
const YESTERDAY_AT = { id: 'formatTime.yesterdayAt', defaultMessage: 'Yesterday at {time}' };

/** Ages below `under` seconds count in units of `unit` seconds. */
const SHORT_AGES = [
  { under: MINUTE, unit: 1, message: { id: 'formatTime.short.now', defaultMessage: 'now' } },
  { under: HOUR, unit: MINUTE, message: { id: 'formatTime.short.minutes', defaultMessage: '{count}m' } },
  { under: DAY, unit: HOUR, message: { id: 'formatTime.short.hours', defaultMessage: '{count}h' } },
  { under: WEEK, unit: DAY, message: { id: 'formatTime.short.days', defaultMessage: '{count}d' } },
  { under: MONTH, unit: WEEK, message: { id: 'formatTime.short.weeks', defaultMessage: '{count}w' } },
  { under: YEAR, unit: MONTH, message: { id: 'formatTime.short.months', defaultMessage: '{count}mo' } },
];
const SHORT_YEARS = { id: 'formatTime.short.years', defaultMessage: '{count}y' };

const AGES_IN_WORDS = [
  {
    from: 31 * DAY,
    unit: 30 * DAY,
    message: {
      id: 'formatTime.monthsAgo',
      defaultMessage: '{count, plural, one {# month ago} other {# months ago}}',
    },
  },
  {
    from: DAY,
    unit: DAY,
    message: { id: 'formatTime.daysAgo', defaultMessage: '{count, plural, one {# day ago} other {# days ago}}' },
  },
  {
    from: HOUR,
    unit: HOUR,
    message: { id: 'formatTime.hoursAgo', defaultMessage: '{count, plural, one {# hour ago} other {# hours ago}}' },
  },
  {
    from: MINUTE,
    unit: MINUTE,
    message: {
      id: 'formatTime.minutesAgo',
      defaultMessage: '{count, plural, one {# minute ago} other {# minutes ago}}',
    },
  },
];

/** The length of a recording: "1:01" or "1:00:00". */
export function formatDuration(seconds: number): string {
  if (!Number.isFinite(seconds) || seconds < 0) return '0:00';
  const hours = Math.floor(seconds / HOUR);
  const minutes = Math.floor((seconds % HOUR) / MINUTE);
  const rest = twoDigits(Math.floor(seconds % MINUTE));
  return hours > 0 ? `${hours}:${twoDigits(minutes)}:${rest}` : `${minutes}:${rest}`;
}

/** "now", "5m", "3d", "2mo". */
export function formatShortAge(seconds: number, now = nowSeconds()): string {
  const age = now - seconds;
  const row = SHORT_AGES.find(({ under }) => age < under);
  if (!row) return translate(SHORT_YEARS, { count: Math.floor(age / YEAR) });
  return translate(row.message, { count: Math.floor(age / row.unit) });
}

/** "just now" or "5m ago". */
export function formatAgo(seconds: number, now = nowSeconds()): string {
  if (now - seconds < MINUTE) return translate(JUST_NOW);
  return translate(SHORT_AGO, { time: formatShortAge(seconds, now) });
}

/** "2 hours ago". Months are the largest unit. */
export function formatRelativeAge(seconds: number, now = nowSeconds()): string {
  const age = now - seconds;
  const row = AGES_IN_WORDS.find(({ from }) => age >= from);
  return row ? translate(row.message, { count: Math.floor(age / row.unit) }) : translate(JUST_NOW);
}

/** The time of day for today and yesterday, the date with the time before. */
export function formatMessageTime(seconds: number, now = nowSeconds()): string {
  const date = parseTime(seconds);
  if (!date) return '';
  const day = new Date(now * 1000);
  if (date.toDateString() === day.toDateString()) return formatClockTime(seconds);
  day.setDate(day.getDate() - 1);
  if (date.toDateString() === day.toDateString()) return translate(YESTERDAY_AT, { time: formatClockTime(seconds) });
  return formatDateTime(seconds);
}

const clockFormat = localeFormat({ hour: 'numeric', minute: '2-digit' });
const dateTimeFormat = localeFormat({ dateStyle: 'medium', timeStyle: 'short' });

export const formatClockTime = (seconds: number): string => clockFormat(parseTime(seconds));
export const formatDateTime = (seconds: number): string => dateTimeFormat(parseTime(seconds));

/** In UTC, for machines: the `dateTime` of a time element. */
export const toIsoTimestamp = (seconds: number): string | undefined => parseTime(seconds)?.toISOString();

const twoDigits = (value: number): string => String(value).padStart(2, '0');

function parseTime(seconds: number): Date | undefined {
  const date = new Date(seconds * 1000);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** Lists format many times in a row, and a formatter is dear: one is kept until the language or the time zone changes. */
function localeFormat(options: Intl.DateTimeFormatOptions) {
  let key = '';
  let kept: Intl.DateTimeFormat;
  return (date: Date | undefined): string => {
    if (!date) return '';
    const locale = currentLocale();
    const present = locale + new Date(deviceMs()).getTimezoneOffset();
    if (key !== present) kept = new Intl.DateTimeFormat(locale, options);
    key = present;
    return kept.format(date);
  };
}
