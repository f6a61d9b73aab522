import { expect, test } from 'vitest';
import { computeWaveformPeaks } from './waveform.ts';

test.each([
  ['the loudest is 100', [[0, 0, 0.5, -0.5, 0.1, -0.1]], 3, [0, 100, 20]],
  [
    'channels count alike',
    [
      [1, 0],
      [1, 0.5],
    ],
    2,
    [100, 35],
  ],
  ['uneven stretches', [[1, 1, 1, 0, 0]], 2, [100, 58]],
  ['silence', [[0, 0, 0]], 2, [0, 0]],
  ['fewer samples than stretches', [[1, 1]], 100, [100, 100]],
  ['no samples', [[]], 100, []],
  ['no channels', [], 100, []],
])('a waveform of %s', (_, channels, buckets, peaks) => expect(computeWaveformPeaks(channels, buckets)).toEqual(peaks));
