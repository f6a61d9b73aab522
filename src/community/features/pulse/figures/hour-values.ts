// Computes the figures for each clock hour. Hours that weren't observed for long enough have no value instead of an
// estimate.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { HOUR } from '#src/core/time-format.ts';
import type { PulseHours, PulseHourStats } from '../records/merge-records.ts';
import { hourOf, type Span } from './periods.ts';

/** In the order of the selection. */
export const PULSE_METRICS = ['activity', 'members', 'online', 'messages', 'voice', 'minutes'] as const;
export type PulseMetric = (typeof PULSE_METRICS)[number];

/** A message in a public channel. */
export interface MessagePoint {
  readonly author: Pubkey;
  /** Unix seconds. */
  readonly at: number;
}

export interface PulseInput {
  readonly hours: PulseHours;
  /** Keyed by the start of the hour. */
  readonly messages: ReadonlyMap<number, readonly MessagePoint[]>;
  /** The time span in which all messages are known. */
  readonly messageCoverage: Span | undefined;
  /** The current number of members. */
  readonly liveMembers: number | undefined;
}

export interface PulsePoint extends Span {
  readonly value: number | undefined;
  readonly observedSeconds: number;
  readonly peak?: number | undefined;
}

/** The share of an hour that must have been observed. */
const COVERAGE = 0.95;
const FIRST_SECS = 300;
const MAX_MESSAGES_EACH = 20;

/** Maps the value to a range from 0 to 1 on a logarithmic scale, with 1 at `reference`. */
const saturate = (value: number, reference: number): number =>
  Math.min(1, Math.log(1 + Math.max(0, value)) / Math.log(1 + reference));

export function hourlyPoint(metric: PulseMetric, start: number, now: number, input: PulseInput): PulsePoint {
  const end = Math.min(start + HOUR, now);
  const elapsed = end - start;
  const none: PulsePoint = { start, end, value: undefined, observedSeconds: 0 };
  if (elapsed <= 0) return none;
  const stats = input.hours.get(start);
  const coverage = input.messageCoverage;
  const isCovered = coverage !== undefined && coverage.start <= start && coverage.end >= end;
  const messages = isCovered ? (input.messages.get(start) ?? []) : undefined;
  const seen = (observed: number) => Math.min(elapsed, observed);

  if (metric === 'messages') return messages ? { ...none, value: messages.length, observedSeconds: elapsed } : none;
  if (metric === 'members') {
    const value = (now < start + HOUR ? input.liveMembers : undefined) ?? stats?.members;
    return value === undefined ? none : { ...none, value, observedSeconds: elapsed };
  }
  if (metric === 'activity') return { ...none, ...activityOf({ start, end }, now, stats, messages) };
  if (metric === 'minutes') {
    const { observed = 0, personSeconds = 0 } = stats?.voice ?? {};
    const value = observed >= COVERAGE * elapsed ? personSeconds / 60 : undefined;
    return { ...none, value, observedSeconds: seen(observed) };
  }
  const people = stats?.[metric];
  if (!people) return none;
  const { observed, peak, personSeconds } = people;
  return { ...none, value: personSeconds / observed, observedSeconds: seen(observed), peak };
}

/** A score from 0 to 100 for messages, time in voice and time online, each extrapolated to a full hour. */
function activityOf(
  { end, start }: Span,
  now: number,
  stats: PulseHourStats | undefined,
  messages: readonly MessagePoint[] | undefined,
): Partial<PulsePoint> {
  if (!stats?.online || !stats.voice) return {};
  const elapsed = end - start;
  const { online, voice } = stats;
  const observedSeconds = messages ? Math.min(elapsed, online.observed, voice.observed) : 0;
  const isTooEarly = now < start + HOUR && observedSeconds < FIRST_SECS;
  if (!messages || isTooEarly || observedSeconds < COVERAGE * elapsed) return { observedSeconds };
  const anHour = (amount: number, observed: number) => (amount * HOUR) / Math.min(elapsed, observed);
  const counts = new Map<Pubkey, number>();
  for (const { author } of messages) counts.set(author, (counts.get(author) ?? 0) + 1);
  const written = [...counts.values()].map((count) => Math.min(MAX_MESSAGES_EACH, anHour(count, elapsed)));
  const parts = [
    { weight: 0.4, reference: 50, amount: written.reduce((sum, count) => sum + count, 0) },
    // Members who are alone in a voice channel don't count.
    { weight: 0.35, reference: 120, amount: anHour(voice.sharedSeconds / 60, voice.observed) },
    { weight: 0.25, reference: 240, amount: anHour(online.personSeconds / 60, online.observed) },
  ];
  const index = parts.reduce((sum, { amount, reference, weight }) => sum + weight * saturate(amount, reference), 0);
  return { value: Math.round(100 * index), observedSeconds };
}

/** The first hour is included if at least half of it is in the span. */
export function hourlyPoints(metric: PulseMetric, { end, start }: Span, now: number, input: PulseInput): PulsePoint[] {
  const points: PulsePoint[] = [];
  for (let hour = hourOf(start); hour < end && hour < now; hour += HOUR) {
    if (hour + HOUR / 2 >= start) points.push(hourlyPoint(metric, hour, now, input));
  }
  return points;
}

/** Whether values are added up over time instead of averaged. */
export const isSummed = (metric: PulseMetric): boolean => metric === 'messages' || metric === 'minutes';

export interface Aggregate {
  readonly value: number | undefined;
  readonly observed: number;
  readonly peak: number | undefined;
}

export function aggregatePoints(metric: PulseMetric, points: readonly PulsePoint[]): Aggregate {
  const known = points.filter(({ value }) => value !== undefined);
  const sum = (of: (point: PulsePoint) => number) => known.reduce((total, point) => total + of(point), 0);
  const peaks = known.flatMap(({ peak }) => peak ?? []);
  const observed = sum(({ observedSeconds }) => observedSeconds);
  const valueOf = () => {
    if (metric === 'members') return known.at(-1)?.value;
    if (isSummed(metric)) return sum(({ value = 0 }) => value);
    return sum(({ observedSeconds, value = 0 }) => value * observedSeconds) / observed;
  };
  return {
    value: observed > 0 ? valueOf() : undefined,
    observed,
    peak: peaks.length > 0 ? Math.max(...peaks) : undefined,
  };
}
