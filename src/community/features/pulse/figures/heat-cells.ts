import { HOUR } from '#src/core/time-format.ts';
import { isSummed, type PulseMetric, type PulsePoint } from './hour-values.ts';

export interface HeatCell {
  /** 0 is Monday. */
  readonly weekday: number;
  readonly hour: number;
  /** The typical value for this hour, or `undefined` if it is unknown. */
  readonly value: number | undefined;
}

export const HOURS_A_DAY = 24;
const DAYS_A_WEEK = 7;

/** In local time. */
export const weekdayOf = (date: Date): number => (date.getDay() + DAYS_A_WEEK - 1) % DAYS_A_WEEK;

/** One cell for each hour of the week. Empty for the number of members, which doesn't depend on the hour. */
export function weeklyHeatCells(points: readonly PulsePoint[], metric: PulseMetric): HeatCell[] {
  if (metric === 'members') return [];
  const cells = Array.from({ length: DAYS_A_WEEK * HOURS_A_DAY }, () => ({
    total: 0,
    observed: 0,
    days: new Set<string>(),
  }));
  for (const { end, observedSeconds, start, value } of points) {
    if (value === undefined || observedSeconds <= 0 || end <= start) continue;
    const known = Math.min(observedSeconds, end - start);
    // Some time zones are offset by half an hour.
    for (let from = start; from < end;) {
      const date = new Date(from * 1000);
      const to = Math.min(end, from + HOUR - date.getMinutes() * 60 - date.getSeconds());
      const share = (to - from) / (end - start);
      const cell = cells[weekdayOf(date) * HOURS_A_DAY + date.getHours()]!;
      cell.total += value * (isSummed(metric) ? 1 : known) * share;
      cell.observed += known * share;
      cell.days.add(date.toDateString());
      from = to;
    }
  }
  return cells.map(({ days, observed, total }, index) => ({
    weekday: Math.floor(index / HOURS_A_DAY),
    hour: index % HOURS_A_DAY,
    value: observed > 0 ? total / (isSummed(metric) ? days.size : observed) : undefined,
  }));
}
