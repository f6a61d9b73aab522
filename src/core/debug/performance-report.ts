// The report of what `performance-timeline.ts` has recorded. Loaded when a developer asks for it.
import { type PerfMark, perfRecords, resetPerfAggregates } from './performance-timeline.ts';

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

export function getPerfReport(): PerfReport {
  const { aggregates, droppedMarks, elapsed, marks } = perfRecords();
  const costs = [...aggregates].map(([label, { count, total, max, units, unitName }]) => ({
    label,
    count,
    total,
    mean: total / count,
    max,
    ...(unitName ? { units, unitName } : {}),
  }));
  costs.sort((a, b) => b.total - a.total);
  return { elapsed, timeline: marks.map((mark) => ({ ...mark })), droppedMarks, aggregates: costs };
}

/** Prints the report to the console. */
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

const oneDecimal = (ms: number): number => Math.round(ms * 10) / 10;
