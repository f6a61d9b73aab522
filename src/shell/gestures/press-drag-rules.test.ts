import { expect, test } from 'vitest';
import { addPanSample, edgeScrollStep, momentumStep, planPressMove, releaseVelocity } from './press-drag-rules.ts';

test.each([
  ['a mouse within the slop', 4, 0, true, 'wait'],
  ['a mouse beyond the slop', 6, 0, true, 'pickup'],
  ['a finger within the slop', 6, 7, false, 'wait'],
  ['a finger that moves down', 0, 11, false, 'pan'],
  ['a finger that moves sideways', 11, 5, false, 'leave'],
  ['a finger that moves diagonally', 11, 6, false, 'pan'],
] as const)('planPressMove for %s', (_, dx, dy, pickupOnMove, outcome) => {
  expect(planPressMove(dx, dy, pickupOnMove)).toBe(outcome);
});

const middle = { top: 100, height: 400, scrollTop: 50, scrollHeight: 1_000 };
test.each([
  ['away from the edges', 300, middle, 0],
  ['just inside the upper edge zone', 155, middle, -2],
  ['at the upper edge', 100, middle, -14],
  ['beyond the lower edge', 520, middle, 14],
  ['at the upper edge of a list scrolled to its start', 100, { ...middle, scrollTop: 0 }, 0],
  ['at the lower edge of a list scrolled to its end', 500, { ...middle, scrollTop: 599.5 }, 0],
])('edgeScrollStep for a pointer %s', (_, y, box, step) => expect(edgeScrollStep(y, box)).toBe(step));

test('a list keeps scrolling after a fast pan and slows down to a stop', () => {
  const samples = [0, 20, 40, 60].reduce(
    (kept, timeMs) => addPanSample(kept, { timeMs, y: 500 - timeMs * 2 }),
    [] as ReturnType<typeof addPanSample>,
  );
  let velocity = releaseVelocity(samples, 80);
  expect(velocity).toBe(2);
  expect(releaseVelocity(samples, 111)).toBe(0); // The finger had stopped before lifting.

  let [distance, frames] = [0, 0];
  while (velocity !== 0 && frames < 1_000) {
    const run = momentumStep(velocity, 16);
    distance += run.distance;
    velocity = run.velocity;
    frames += 1;
  }
  expect(Math.abs(distance - 2 * 325)).toBeLessThan(10);
  expect(frames).toBeLessThan(120);
});
