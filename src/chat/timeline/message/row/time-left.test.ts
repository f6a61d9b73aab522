import { expect, test } from 'vitest';
import { CLOCK_SHAPES, clockDelayMs, partsLeft, textDelayMs } from './time-left.ts';

const HOUR = 3_600;

test.each([
  [12 * HOUR, 0, 12],
  [12 * HOUR, 6.5 * HOUR, 6],
  [12 * HOUR, 12 * HOUR, 0],
  [0, -10, 0],
])('partsLeft for a lifetime of %d s after %d s returns %d', (life, age, parts) =>
  expect(partsLeft(1000, 1000 + life, (1000 + age) * 1000)).toBe(parts),
);

test('clockDelayMs returns the time until the next twelfth, and undefined at the end', () => {
  expect(clockDelayMs(0, 12 * HOUR, 6.5 * HOUR * 1000)).toBe(0.5 * HOUR * 1000 + 50);
  expect(clockDelayMs(0, 12 * HOUR, 12 * HOUR * 1000)).toBeUndefined();
});

test.each([
  [2 * HOUR, HOUR * 1000],
  [59 * 60, 30_000],
  [60, 1_000],
  [0, undefined],
])('textDelayMs with %d s left returns %s', (left, delayMs) => expect(textDelayMs(left, 0)).toBe(delayMs));

test('CLOCK_SHAPES have a ring for the time left, and dots for the rest', () => {
  expect(CLOCK_SHAPES[3]).toMatchObject({ ring: 'M11.5 6A5.5 5.5 0 0 0 6 0.5', hand: { x: 9.5, y: 6 } });
  expect(CLOCK_SHAPES.map(({ dots }) => dots.length)).toEqual([12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0]);
});
