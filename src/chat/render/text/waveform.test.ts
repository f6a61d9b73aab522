import { expect, test } from 'vitest';
import { parseWaveform, resampleWaveform } from './waveform.ts';

test('parseWaveform reads all numbers, and skips other text', () => {
  expect(parseWaveform(' 3 7 x  12.9 -2 ')).toEqual([3, 7, 12, -2]);
  expect(parseWaveform(undefined)).toEqual([]);
});

test('resampleWaveform returns at most 48 bars, each with the maximum of its section', () => {
  const values = Array.from({ length: 96 }, (_, index) => (index % 2 ? -5 : index));
  expect(resampleWaveform(values)).toEqual(Array.from({ length: 48 }, (_, bar) => bar * 2));
  expect(resampleWaveform([1, 2])).toEqual([1, 2]);
  expect(resampleWaveform([])).toEqual(Array(48).fill(20));
  expect(resampleWaveform(Array(100).fill(-1))).toEqual(Array(48).fill(0));
});
