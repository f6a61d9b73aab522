import { expect, test } from 'vitest';
import { addSwipeSample, isSwipeCommitted, planSwipeStart, settleMs, swipeVelocity } from './swipe-rules.ts';

test.each([
  ['a small move', 8, 3, 'undecided'],
  ['past the slop', 11, 6, 'drag'],
  ['mostly downwards', 6, 14, 'ignore'],
  ['against the direction', -30, 2, 'undecided'],
  ['steep, but more sideways than 1 to 1.5', 12, 15, 'drag'],
])('a finger that moved %s', (_, dx, dy, intent) => expect(planSwipeStart(dx, dy)).toBe(intent));

test.each([
  ['a flick of 11 px', 11, 0.4, true],
  ['a slow drag past a quarter', 110, 0, true],
  ['the same, moving back', 110, -0.35, false],
  ['a slow drag short of a quarter', 90, 0.1, false],
])('%s commits: %s', (_, distance, velocity, committed) =>
  expect(isSwipeCommitted(distance, 400, velocity)).toBe(committed),
);

test('velocity counts the last 100 ms, and nothing after a rest', () => {
  let samples = [{ atMs: 0, dx: 0 }];
  samples = addSwipeSample(samples, { atMs: 500, dx: 50 });
  samples = addSwipeSample(samples, { atMs: 550, dx: 100 });
  expect(swipeVelocity(samples, 560)).toBe(1);
  expect(swipeVelocity(samples, 700)).toBe(0);
});

test('a fast release settles sooner, never below 90 ms', () => {
  expect(settleMs(200, 400, 0)).toBe(200);
  expect(settleMs(200, 400, 4)).toBe(125);
  expect(settleMs(40, 400, 5)).toBe(90);
});
