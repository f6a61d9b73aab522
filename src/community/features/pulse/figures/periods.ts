// The calendar periods of the statistics. Days, weeks and months are in local time.
import { DAY, HOUR } from '#src/core/time-format.ts';

export const PULSE_PERIODS = ['day', 'week', 'year', 'all'] as const;
export type PulsePeriod = (typeof PULSE_PERIODS)[number];

/** Unix seconds, without `end`. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

const HOURS_A_DAY = 24;
const MAX_BUCKETS = 120;
/**
 * The chart of all time has a point per day up to the first number of days, per week up to the second, and per month
 * beyond that.
 */
const [DAILY_DAYS, WEEKLY_DAYS] = [120, 840];

export const hourOf = (secs: number): number => Math.floor(secs / HOUR) * HOUR;

/** Applies a change to the date in local time. */
function moved(secs: number, change: (date: Date) => void): number {
  const date = new Date(secs * 1000);
  change(date);
  return date.getTime() / 1000;
}

export const localMidnight = (secs: number): number => moved(secs, (date) => date.setHours(0, 0, 0, 0));

/** `firstKnown`: the earliest time with any data. */
export function periodWindow(period: PulsePeriod, now: number, firstKnown = now): Span {
  const startOf: Record<PulsePeriod, () => number> = {
    day: () => hourOf(now) - (HOURS_A_DAY - 1) * HOUR,
    week: () => moved(localMidnight(now), (date) => date.setDate(date.getDate() - 6)),
    year: () => moved(localMidnight(now), (date) => date.setMonth(date.getMonth() - 11, 1)),
    all: () => Math.min(now, firstKnown),
  };
  return { start: startOf[period](), end: now };
}

/** The corresponding time in the previous period. */
export function previousPeriodStart(period: PulsePeriod, start: number): number {
  if (period === 'day') return start - DAY;
  return moved(start, (date) =>
    period === 'week' ? date.setDate(date.getDate() - 7) : date.setFullYear(date.getFullYear() - 1),
  );
}

/** 1 January 2020. Earlier dates are wrong, and decades without data would slow down the page. */
const FIRST_SECS = 1_577_836_800;

/** The time from which records and messages are needed. */
export function historyStart(period: PulsePeriod, now: number, isCompared: boolean): number {
  if (period === 'all') return FIRST_SECS;
  const { start } = periodWindow(period, now);
  return isCompared ? previousPeriodStart(period, start) : start;
}

/** The intervals of a chart that covers more than a day. */
export function calendarBuckets(period: Exclude<PulsePeriod, 'day'>, { end, start }: Span): Span[] {
  const next = NEXT[stepOf(period, end - start)];
  const buckets: Span[] = [];
  for (let from = start; from < end;) {
    const to = Math.min(end, next(from));
    if (to <= from) throw new Error('Invalid Pulse calendar interval');
    buckets.push({ start: from, end: to });
    from = to;
  }
  const merged = Math.ceil(buckets.length / MAX_BUCKETS);
  if (merged <= 1) return buckets;
  return buckets
    .filter((_, index) => index % merged === 0)
    .map((first, index) => ({ start: first.start, end: buckets[(index + 1) * merged]?.start ?? end }));
}

const NEXT = {
  day: (secs: number) => moved(localMidnight(secs), (date) => date.setDate(date.getDate() + 1)),
  week: (secs: number) => moved(localMidnight(secs), (date) => date.setDate(date.getDate() + 7)),
  month: (secs: number) => moved(localMidnight(secs), (date) => date.setMonth(date.getMonth() + 1, 1)),
};

function stepOf(period: Exclude<PulsePeriod, 'day'>, secs: number): keyof typeof NEXT {
  if (period !== 'all') return period === 'week' ? 'day' : 'week';
  if (secs <= DAILY_DAYS * DAY) return 'day';
  return secs <= WEEKLY_DAYS * DAY ? 'week' : 'month';
}
