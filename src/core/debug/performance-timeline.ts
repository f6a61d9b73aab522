// Measures what start-up and storage cost, for inspection in a running app. Everything stays in this page's memory.
import type { Release } from '../contracts/release.ts';

const MAX_MARKS = 300;

interface PerfMark {
  readonly label: string;
  /** Milliseconds since this module was loaded. */
  readonly at: number;
  readonly detail?: string;
}

interface PerfAggregate {
  readonly label: string;
  readonly count: number;
  readonly total: number;
  readonly mean: number;
  readonly max: number;
  readonly units?: number;
  readonly unitName?: string;
}

export interface PerfReport {
  readonly elapsed: number;
  readonly timeline: readonly PerfMark[];
  readonly droppedMarks: number;
  /** Highest total first. */
  readonly aggregates: readonly PerfAggregate[];
}

const loadedAt = performance.now();
const sinceLoad = (): number => performance.now() - loadedAt;

const marks: PerfMark[] = [];
let droppedMarks = 0;
const aggregates = new Map<string, { count: number; total: number; max: number; units: number; unitName?: string }>();

/** Records a milestone. The first ones describe start-up, so once the list is full, later ones are only counted. */
export function perfMark(label: string, detail?: string): void {
  if (marks.length >= MAX_MARKS) droppedMarks++;
  else marks.push({ label, at: sinceLoad(), detail });
}

/** Adds a duration in milliseconds to a label, with the number of rows or bytes it was spent on. */
export function perfSample(label: string, durationMs: number, units = 0, unitName?: string): void {
  let aggregate = aggregates.get(label);
  if (!aggregate) aggregates.set(label, (aggregate = { count: 0, total: 0, max: 0, units: 0 }));
  aggregate.count++;
  aggregate.total += durationMs;
  aggregate.max = Math.max(aggregate.max, durationMs);
  aggregate.units += units;
  aggregate.unitName ??= unitName;
}

/** Runs an operation and samples its duration, even if it fails. */
export async function perfTimed<Result>(
  label: string,
  operation: () => Promise<Result>,
  unitsOf?: (result: Result) => number,
  unitName = 'rows',
): Promise<Result> {
  const start = performance.now();
  let result: Result;
  try {
    result = await operation();
  } catch (error) {
    perfSample(label, performance.now() - start);
    throw error;
  }
  const durationMs = performance.now() - start;
  if (unitsOf) perfSample(label, durationMs, unitsOf(result), unitName);
  else perfSample(label, durationMs);
  return result;
}

export function getPerfReport(): PerfReport {
  const costs = [...aggregates].map(([label, { count, total, max, units, unitName }]) => ({
    label,
    count,
    total,
    mean: total / count,
    max,
    ...(unitName ? { units, unitName } : {}),
  }));
  costs.sort((a, b) => b.total - a.total);
  return { elapsed: sinceLoad(), timeline: marks.map((mark) => ({ ...mark })), droppedMarks, aggregates: costs };
}

export const resetPerfAggregates = (): void => aggregates.clear();

/** Prints the report to the console, where it is also reachable as `__sarvikPerf(reset)`. */
export function printPerfReport(reset = false): PerfReport {
  const report = getPerfReport();
  console.log('%c[sarvik perf]', 'font-weight: bold', oneDecimal(report.elapsed), 'ms since page load');
  console.log('— boot timeline —');
  console.table(
    report.timeline.map(({ at, label, detail }) => ({ '+ms': oneDecimal(at), milestone: label, detail: detail ?? '' })),
  );
  console.log('— cost by label (sorted by total) —');
  console.table(
    report.aggregates.map(({ label, count, total, mean, max, units, unitName }) => ({
      label,
      calls: count,
      'total ms': oneDecimal(total),
      'mean ms': oneDecimal(mean),
      'max ms': oneDecimal(max),
      [unitName ?? 'units']: units || '',
    })),
  );
  if (reset) resetPerfAggregates();
  return report;
}

/** Makes the report reachable from the developer console. */
export function exposePerfReport(): Release {
  const page = globalThis as { __sarvikPerf?: typeof printPerfReport };
  page.__sarvikPerf = printPerfReport;
  return () => delete page.__sarvikPerf;
}

/** Samples how late timers fire, which is how long the main thread was blocked. */
export function startLagProbe(intervalMs = 250): Release {
  let timer: ReturnType<typeof setTimeout>;
  const arm = () => {
    const start = performance.now();
    timer = setTimeout(() => {
      perfSample('loop lag', Math.max(0, performance.now() - start - intervalMs));
      arm();
    }, intervalMs);
  };
  arm();
  return () => clearTimeout(timer);
}

const oneDecimal = (ms: number): number => Math.round(ms * 10) / 10;
