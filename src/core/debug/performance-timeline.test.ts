import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getPerfReport, printPerfReport } from './performance-report.ts';
import { perfMark, perfSample, perfTimed, resetPerfAggregates, startLagProbe } from './performance-timeline.ts';
import { syncLog } from './sync-log.ts';

beforeEach(resetPerfAggregates);
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

test('getPerfReport sums the samples of each label, highest total first', async () => {
  perfSample('cheap', 1);
  for (const ms of [1, 2, 6]) perfSample('dear', ms, ms, 'rows');
  expect(getPerfReport().aggregates).toEqual([
    { label: 'dear', count: 3, total: 9, mean: 3, max: 6, units: 9, unitName: 'rows' },
    { label: 'cheap', count: 1, total: 1, mean: 1, max: 1 },
  ]);
});

test('perfTimed passes on the result or the error, and counts both', async () => {
  const rows = () => Promise.resolve([1, 2]);
  const failure = new Error('closed');
  expect(await perfTimed('read', rows, (result) => result.length)).toEqual([1, 2]);
  await expect(perfTimed('read', () => Promise.reject(failure))).rejects.toBe(failure);
  expect(getPerfReport().aggregates[0]).toMatchObject({ count: 2, units: 2, unitName: 'rows' });
});

test('getPerfReport contains the first 300 marks', () => {
  for (let index = 0; index <= 300; index++) perfMark(`mark ${index}`);
  const { timeline, droppedMarks } = getPerfReport();
  expect([timeline.length, timeline[0]?.label, droppedMarks]).toEqual([300, 'mark 0', 1]);
});

test('startLagProbe takes samples until it is stopped', () => {
  vi.useFakeTimers();
  const stop = startLagProbe(100);
  vi.advanceTimersByTime(350);
  stop();
  vi.advanceTimersByTime(1000);
  expect(getPerfReport().aggregates[0]).toMatchObject({ label: 'loop lag', count: 3 });
});

test('printPerfReport returns the report and can reset it', () => {
  vi.spyOn(console, 'log').mockReturnValue();
  const table = vi.spyOn(console, 'table').mockReturnValue();
  perfSample('kv.get', 1.26, 3, 'keys');
  expect(printPerfReport(true).aggregates).toHaveLength(1);
  expect(table).toHaveBeenLastCalledWith([
    { label: 'kv.get', calls: 1, 'total ms': 1.3, 'mean ms': 1.3, 'max ms': 1.3, keys: 3 },
  ]);
  expect(getPerfReport().aggregates).toEqual([]);
});

test.each([
  ['1', 1],
  ['true', 1],
  ['0', 0],
  [null, 0],
])('with the debugSync flag %j, syncLog writes %i lines', (flag, lines) => {
  const log = vi.spyOn(console, 'log').mockReturnValue();
  vi.stubGlobal('localStorage', { getItem: () => flag });
  syncLog('wire', 'round closed');
  expect(log).toHaveBeenCalledTimes(lines);
});
