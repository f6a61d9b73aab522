// Measures what start-up and storage cost, for inspection in a running app. Everything stays in this page's memory.
import type { Release } from '../contracts/release.ts';

const MAX_MARKS = 300;

export interface PerfMark {
  readonly label: string;
  /** Milliseconds since this module was loaded. */
  readonly at: number;
  readonly detail?: string;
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

/** Everything recorded so far, for `performance-report.ts`. */
export const perfRecords = () => ({ elapsed: sinceLoad(), marks, droppedMarks, aggregates });

export const resetPerfAggregates = (): void => aggregates.clear();

/** For the developer console: `await __sarvikPerf()`. */
export function exposePerfReport(): Release {
  const page = globalThis as { __sarvikPerf?: (reset?: boolean) => Promise<unknown> };
  page.__sarvikPerf = async (reset) => (await import('./performance-report.ts')).printPerfReport(reset);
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
