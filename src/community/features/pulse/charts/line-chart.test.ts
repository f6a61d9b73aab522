import { expect, test } from 'vitest';
import { chartTop, labelledPoints, unbrokenRuns } from './line-chart.ts';

test.each([
  [[0, 3, 7], 10],
  [[0, 1], 4],
  [[10], 20],
  [[250], 400],
  [[], 4],
])('chartTop for %j is %i', (values, top) => {
  expect(chartTop('messages', values)).toBe(top);
  expect(chartTop('activity', values)).toBe(100);
});

test.each([
  [25, 640, [0, 5, 10, 15, 20, 24]],
  [25, 400, [0, 8, 16, 24]],
  [1, 640, [0]],
])('labelledPoints picks the labels for %i points in %i pixels', (count, width, labelled) => {
  expect(labelledPoints(count, width)).toEqual(labelled);
});

test('unbrokenRuns splits a line at missing values', () => {
  const runs = unbrokenRuns([1, 2, undefined, 0]);
  expect(runs.map((run) => run.map(({ value }) => value))).toEqual([[1, 2], [0]]);
});
