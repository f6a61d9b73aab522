import { groupBy } from '#src/core/group-by.ts';
import { DAY, HOUR } from '#src/core/time-format.ts';
import { compareValues, type PulseComparison } from './compare-values.ts';
import {
  type Aggregate,
  aggregatePoints,
  hourlyPoint,
  hourlyPoints,
  type MessagePoint,
  type PulseInput,
  type PulseMetric,
  type PulsePoint,
} from './hour-values.ts';
import {
  calendarBuckets,
  hourOf,
  localMidnight,
  periodWindow,
  previousPeriodStart,
  type PulsePeriod,
  type Span,
} from './periods.ts';

export interface SeriesInput extends Omit<PulseInput, 'messages'> {
  readonly metric: PulseMetric;
  readonly period: PulsePeriod;
  readonly now: number;
  readonly messages: readonly MessagePoint[];
  readonly isCompared: boolean;
}

/** One point of the chart. */
export interface SeriesPoint extends Span {
  readonly id: string;
  readonly value: number | undefined;
  readonly peak: number | undefined;
  /** Whether the interval is still running. */
  readonly isCurrent: boolean;
  /** The corresponding interval of the previous period. */
  readonly previous?: { readonly start: number; readonly value: number | undefined };
}

export interface PulseSeries {
  readonly metric: PulseMetric;
  readonly range: Span;
  readonly points: readonly SeriesPoint[];
  readonly hourly: readonly PulsePoint[];
  /** The value for the whole range. */
  readonly value: number | undefined;
  readonly comparison: PulseComparison | undefined;
  /** Why there is no comparison: the range covers all time, the history is too short, or too little of it is known. */
  readonly comparisonReason: 'all' | 'history' | 'coverage' | undefined;
  readonly previousRange: Span | undefined;
}

/** The least coverage with which a period's activity score is shown. */
const LEAST_COVERAGE = 0.8;

export function buildPulseSeries({ isCompared, messages, metric, now, period, ...known }: SeriesInput): PulseSeries {
  const input: PulseInput = { ...known, messages: groupBy(messages, ({ at }) => hourOf(at)) };
  const firstKnown = firstKnownOf(metric, now, input, messages);
  const window = periodWindow(period, now, firstKnown);
  const isLater = period !== 'day' && firstKnown !== undefined && firstKnown > window.start;
  const range = isLater ? { start: Math.max(window.start, localMidnight(firstKnown)), end: now } : window;
  const isEmpty = period !== 'day' && firstKnown === undefined;
  const hourly = isEmpty ? [] : hourlyPoints(metric, range, now, input);
  const bucketsOf = (span: Span, hours: readonly PulsePoint[]): Span[] =>
    period === 'day' ? hours.map(({ start }) => ({ start, end: start + HOUR })) : calendarBuckets(period, span);
  const buckets = isEmpty ? [] : bucketsOf(range, hourly);

  // Compares whole days, as nobody may have been online in the first hours of the first one.
  const hasNoHistory = range.start > window.start || firstKnown === undefined;
  const reason = period === 'all' ? 'all' : hasNoHistory ? 'history' : undefined;
  const previousRange = isCompared && !reason ? spanBefore(period, range) : undefined;
  const before = previousRange && hourlyPoints(metric, previousRange, now, input);
  const bucketsBefore =
    previousRange &&
    (period === 'day'
      ? buckets.map(({ end, start }) => ({ start: start - DAY, end: end - DAY }))
      : calendarBuckets(period, previousRange));

  const total = headlineOf(metric, hourly, range);
  const comparison = previousRange && before && compareValues(total, headlineOf(metric, before, previousRange));
  const [valuesNow, valuesBefore] = [hourly, before ?? []].map((hours) => inBuckets(metric, hours));
  return {
    metric,
    range,
    points: buckets.map((bucket, index) => {
      const { peak, value } = valuesNow!(bucket);
      const earlier = bucketsBefore?.[index];
      return {
        id: `${bucket.start}:${bucket.end}`,
        ...bucket,
        value,
        peak,
        isCurrent: index === buckets.length - 1,
        ...(earlier && { previous: { start: earlier.start, value: valuesBefore!(earlier).value } }),
      };
    }),
    hourly,
    value: total.value,
    comparison,
    comparisonReason: reason ?? (previousRange && !comparison ? 'coverage' : undefined),
    previousRange,
  };
}

function firstKnownOf(
  metric: PulseMetric,
  now: number,
  input: PulseInput,
  messages: readonly MessagePoint[],
): number | undefined {
  const { hours, liveMembers, messageCoverage } = input;
  if (metric === 'messages') {
    if (!messageCoverage) return undefined;
    const earliest = messages.reduce((first, { at }) => Math.min(first, at), Infinity);
    return earliest < Infinity ? Math.max(messageCoverage.start, earliest) : messageCoverage.start;
  }
  const known = [...hours.keys()].filter((hour) => hourlyPoint(metric, hour, now, input).value !== undefined);
  const all = metric === 'members' && liveMembers !== undefined ? [...known, hourOf(now)] : known;
  return all.length > 0 ? all.reduce((first, hour) => Math.min(first, hour)) : undefined;
}

function spanBefore(period: PulsePeriod, { end, start }: Span): Span {
  const from = previousPeriodStart(period, start);
  return { start: from, end: from + end - start };
}

function headlineOf(metric: PulseMetric, hours: readonly PulsePoint[], { end, start }: Span) {
  const { observed, value } = aggregatePoints(metric, hours);
  const coverage = Math.min(1, observed / Math.max(1, end - start));
  return { value: metric === 'activity' && coverage < LEAST_COVERAGE ? undefined : value, coverage };
}

/**
 * An hour belongs to the bucket that contains its middle; the current hour ends now. Call the returned function with
 * buckets in ascending order.
 */
function inBuckets(metric: PulseMetric, hours: readonly PulsePoint[]): (bucket: Span) => Aggregate {
  const middle = ({ end, start }: Span) => (start + end) / 2;
  let next = 0;
  return (bucket) => {
    while (next < hours.length && middle(hours[next]!) < bucket.start) next++;
    const first = next;
    while (next < hours.length && middle(hours[next]!) < bucket.end) next++;
    return aggregatePoints(metric, hours.slice(first, next));
  };
}
