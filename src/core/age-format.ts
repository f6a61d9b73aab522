// How long ago something was, in words. Ages are relative to relay time, as in time-format.ts.
import { translate } from '#src/i18n/translate.ts';
import { nowSeconds } from './clock.ts';
import { DAY, formatShortAge, HOUR, MINUTE } from './time-format.ts';

const JUST_NOW = { id: 'formatTime.justNow', defaultMessage: 'just now' };
const SHORT_AGO = { id: 'formatTime.shortAgo', defaultMessage: '{time} ago' };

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
