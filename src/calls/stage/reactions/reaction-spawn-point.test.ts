import { expect, test } from 'vitest';
import { reactionJitter, reactionSpawnPoint } from './reaction-spawn-point.ts';

test.each([
  ['a large stage', 1000, 800, { y: 776, rise: 420 }],
  ['a medium stage', 1000, 300, { y: 276, rise: 210 }],
  ['a low stage', 1000, 150, { y: 126, rise: 118 }],
  ['a narrow stage', 100, 300, { x: 50, y: 276, rise: 210 }],
  ['a stage without size', 0, 300, { x: 0, y: 0, rise: 160 }],
])('reactionSpawnPoint keeps a reaction inside %s', (_, width, height, expected) => {
  expect(reactionSpawnPoint({ width, height }, 'nonce')).toMatchObject(expected);
});

test('reactionJitter spreads reactions to both sides of the middle', () => {
  const jitters = Array.from({ length: 500 }, (_, at) => reactionJitter(`${at * 7919}-nonce-of-some-length`));
  expect(Math.min(...jitters)).toBeGreaterThanOrEqual(-70);
  expect(Math.max(...jitters)).toBeLessThanOrEqual(70);
  expect(new Set(jitters).size).toBeGreaterThan(100);
});
