import { expect, test } from 'vitest';
import { addSwipeSample, isSwipeCommitted, planSwipeStart, settleMs, swipeVelocity } from './swipe-rules.ts';

test.each([
  ['within the slop', 8, 3, 'undecided'],
  ['past the slop', 11, 6, 'drag'],
  ['mostly downwards', 6, 14, 'ignore'],
  ['against the direction', -30, 2, 'undecided'],
  ['diagonally within the allowed slope', 12, 15, 'drag'],
])('planSwipeStart for a finger that moved %s', (_, dx, dy, intent) => expect(planSwipeStart(dx, dy)).toBe(intent));

test.each([
  ['a fast swipe of 11 px', 11, 0.4, true],
  ['a slow drag of more than a quarter of the width', 110, 0, true],
  ['a drag of more than a quarter that moves back', 110, -0.35, false],
  ['a slow drag of less than a quarter of the width', 90, 0.1, false],
])('isSwipeCommitted for %s: %s', (_, distance, velocity, committed) =>
  expect(isSwipeCommitted(distance, 400, velocity)).toBe(committed),
);

test('swipeVelocity uses the last 100 ms, and is 0 after a pause', () => {
  let samples = [{ atMs: 0, dx: 0 }];
  samples = addSwipeSample(samples, { atMs: 500, dx: 50 });
  samples = addSwipeSample(samples, { atMs: 550, dx: 100 });
  expect(swipeVelocity(samples, 560)).toBe(1);
  expect(swipeVelocity(samples, 700)).toBe(0);
});

test('settleMs is shorter after a fast release, but at least 90 ms', () => {
  expect(settleMs(200, 400, 0)).toBe(200);
  expect(settleMs(200, 400, 4)).toBe(125);
  expect(settleMs(40, 400, 5)).toBe(90);
});
