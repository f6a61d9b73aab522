// Formats every time that the UI shows, except ages in words. Ages are relative to relay time, so they are right even
// if the device clock is wrong. Components pass `now` when an age must stay current: without it React's compiler keeps
// the first result. It would also keep the text after a change of language, so these components use 'use no memo'.
import { currentLocale, translate } from '#src/i18n/translate.ts';
import { deviceMs, nowSeconds } from './clock.ts';

export const MINUTE = 60;
export const HOUR = 60 * MINUTE;
export const DAY = 24 * HOUR;
const WEEK = 7 * DAY;
const MONTH = 30.44 * DAY;
const YEAR = 365.25 * DAY;

const YESTERDAY_AT = { id: 'formatTime.yesterdayAt', defaultMessage: 'Yesterday at {time}' };

/** Ages below `under` seconds are counted in units of `unit` seconds. */
const SHORT_AGES = [
  { under: MINUTE, unit: 1, message: { id: 'formatTime.short.now', defaultMessage: 'now' } },
  { under: HOUR, unit: MINUTE, message: { id: 'formatTime.short.minutes', defaultMessage: '{count}m' } },
  { under: DAY, unit: HOUR, message: { id: 'formatTime.short.hours', defaultMessage: '{count}h' } },
  { under: WEEK, unit: DAY, message: { id: 'formatTime.short.days', defaultMessage: '{count}d' } },
  { under: MONTH, unit: WEEK, message: { id: 'formatTime.short.weeks', defaultMessage: '{count}w' } },
  { under: YEAR, unit: MONTH, message: { id: 'formatTime.short.months', defaultMessage: '{count}mo' } },
];
const SHORT_YEARS = { id: 'formatTime.short.years', defaultMessage: '{count}y' };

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

/** The time of day for today and yesterday, otherwise the date and time. */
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

/** In UTC, for the `dateTime` attribute of a time element. */
export const toIsoTimestamp = (seconds: number): string | undefined => parseTime(seconds)?.toISOString();

const twoDigits = (value: number): string => String(value).padStart(2, '0');

function parseTime(seconds: number): Date | undefined {
  const date = new Date(seconds * 1000);
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/**
 * Lists format many times in a row, and creating a formatter is expensive, so one is kept until the language or the
 * time zone changes.
 */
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
