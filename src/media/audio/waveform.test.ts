import { expect, test } from 'vitest';
import { computeWaveformPeaks } from './waveform.ts';

test.each([
  ['samples whose loudest becomes 100', [[0, 0, 0.5, -0.5, 0.1, -0.1]], 3, [0, 100, 20]],
  [
    'two channels, both counted equally',
    [
      [1, 0],
      [1, 0.5],
    ],
    2,
    [100, 35],
  ],
  ['samples that do not divide evenly into buckets', [[1, 1, 1, 0, 0]], 2, [100, 58]],
  ['silence', [[0, 0, 0]], 2, [0, 0]],
  ['fewer samples than buckets', [[1, 1]], 100, [100, 100]],
  ['no samples', [[]], 100, []],
  ['no channels', [], 100, []],
])('computeWaveformPeaks for %s', (_, channels, buckets, peaks) =>
  expect(computeWaveformPeaks(channels, buckets)).toEqual(peaks),
);
