// The chart's layout, in pixels of its SVG.
import type { PulseMetric } from '../figures/hour-values.ts';

export const CHART = { height: 240, left: 48, right: 14, top: 16, bottom: 210 } as const;
const NARROW_PX = 420;

/** The value of the top line, chosen so that all lines have round values. */
export function chartTop(metric: PulseMetric, values: readonly number[]): number {
  if (metric === 'activity') return 100;
  const highest = Math.max(4, ...values);
  const scale = 10 ** Math.floor(Math.log10(highest));
  return [2, 4, 6, 10].map((steps) => steps * scale).find((top) => top >= highest) ?? highest;
}

export const chartX = (index: number, count: number, width: number): number =>
  CHART.left + (count === 1 ? 0.5 : index / (count - 1)) * (width - CHART.left - CHART.right);

export const chartY = (value: number, top: number): number =>
  CHART.top + (1 - Math.min(value, top) / top) * (CHART.bottom - CHART.top);

/** The index of the point nearest to the pointer. `x`: pixels from the left edge. */
export function pointAt(x: number, count: number, width: number): number {
  const share = (x - CHART.left) / (width - CHART.left - CHART.right);
  return Math.round(Math.min(1, Math.max(0, share)) * (count - 1));
}

/** The indexes of points with a label: the last one, and others at sufficient distance. */
export function labelledPoints(count: number, width: number): number[] {
  const [labels, gap] = width < NARROW_PX ? [3, 4] : [5, 7];
  const last = count - 1;
  const step = Math.max(1, Math.ceil(last / labels));
  return Array.from({ length: count }, (_, index) => index).filter(
    (index) => index === last || (index % step === 0 && last - index >= Math.ceil(last / gap)),
  );
}

export interface ChartValue {
  readonly index: number;
  readonly value: number;
}

/** Splits the line where values are unknown. */
export function unbrokenRuns(values: readonly (number | undefined)[]): ChartValue[][] {
  const runs: ChartValue[][] = [];
  for (const [index, value] of values.entries()) {
    if (value === undefined) continue;
    if (index === 0 || values[index - 1] === undefined) runs.push([]);
    runs.at(-1)!.push({ index, value });
  }
  return runs;
}
