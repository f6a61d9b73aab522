import { expect, test } from 'vitest';
import { createNoiseField, seedHash } from './noise-field.ts';
import { parseProgress, progressGauge, scrambleText } from './terminal-text.ts';

test.each([
  [3, 7, '[███░░░░░] 3/7'],
  [9, 7, '[████████] 9/7'],
  [0, 0, '[░░░░░░░░] 0/0'],
])('progressGauge for %i of %i', (done, total, gauge) => expect(progressGauge(done, total)).toBe(gauge));

test('parseProgress reads only a text of two numbers', () => {
  expect(parseProgress('3/7')).toEqual({ done: 3, total: 7 });
  expect(parseProgress('3/7 files')).toBeUndefined();
});

test('scrambleText keeps the start of a text, its spaces and its length', () => {
  expect(scrambleText('OK /a b', 2)).toMatch(/^OK \/[0-9A-F#$%&] [0-9A-F#$%&]$/);
});

test('createNoiseField creates the same noise for the same seed', () => {
  const picture = (seed: string) => createNoiseField(40, 30, seed)().join();
  expect(seedHash('')).toBe(2166136261);
  expect(picture('a')).toBe(picture('a'));
  expect(picture('a')).not.toBe(picture('b'));
});
