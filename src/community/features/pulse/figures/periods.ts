// Hours are those of the clock everywhere. Days, weeks and months are the reader's own.
import { DAY, HOUR } from '#src/core/time-format.ts';

export const PULSE_PERIODS = ['day', 'week', 'year', 'all'] as const;
export type PulsePeriod = (typeof PULSE_PERIODS)[number];

/** In unix seconds, the end excluded. */
export interface Span {
  readonly start: number;
  readonly end: number;
}

const HOURS_A_DAY = 24;
const MAX_BUCKETS = 120;
/** Up to how many days each step of a chart is one, or a week. */
const [DAILY_DAYS, WEEKLY_DAYS] = [120, 840];

export const hourOf = (secs: number): number => Math.floor(secs / HOUR) * HOUR;

/** `change` sets the date back or forth, in local time. */
function moved(secs: number, change: (date: Date) => void): number {
  const date = new Date(secs * 1000);
  change(date);
  return date.getTime() / 1000;
}

export const localMidnight = (secs: number): number => moved(secs, (date) => date.setHours(0, 0, 0, 0));

/** `firstKnown`: before it nothing is known at all. */
export function periodWindow(period: PulsePeriod, now: number, firstKnown = now): Span {
  const startOf: Record<PulsePeriod, () => number> = {
    day: () => hourOf(now) - (HOURS_A_DAY - 1) * HOUR,
    week: () => moved(localMidnight(now), (date) => date.setDate(date.getDate() - 6)),
    year: () => moved(localMidnight(now), (date) => date.setMonth(date.getMonth() - 11, 1)),
    all: () => Math.min(now, firstKnown),
  };
  return { start: startOf[period](), end: now };
}

/** The same moment of the period before. */
export function previousPeriodStart(period: PulsePeriod, start: number): number {
  if (period === 'day') return start - DAY;
  return moved(start, (date) =>
    period === 'week' ? date.setDate(date.getDate() - 7) : date.setFullYear(date.getFullYear() - 1),
  );
}

/** 1 January 2020. Whoever dates something earlier is wrong, and decades in which nothing was would hold up the page. */
const FIRST_SECS = 1_577_836_800;

/** Since when records and messages are needed. */
export function historyStart(period: PulsePeriod, now: number, isCompared: boolean): number {
  if (period === 'all') return FIRST_SECS;
  const { start } = periodWindow(period, now);
  return isCompared ? previousPeriodStart(period, start) : start;
}

/** The steps of a chart that shows more than a day. */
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
