import { Group, PerspectiveCamera, Quaternion } from 'three';
import { expect, test } from 'vitest';
import { createModelTurner, type PointerPlace } from './turn-model.ts';

function stage(isCalm = false) {
  const camera = new PerspectiveCamera();
  camera.position.set(0, 0, 10);
  const pivot = new Group();
  const turner = createModelTurner({ pivot, camera, radius: 1 }, { isCalm, widthPx: () => 400 });
  const home = new Quaternion();
  let nowMs = 0;
  return {
    turner,
    /** How far the model has turned, in radians. */
    angle: () => pivot.quaternion.angleTo(home),
    pass: (ms: number): void => {
      for (const end = nowMs + ms; nowMs < end;) turner.step(0.02, (nowMs += 20));
    },
    at: (clientX: number, timeStamp: number): PointerPlace => ({ pointerId: 1, clientX, clientY: 0, timeStamp }),
  };
}

test('a model rotates by itself unless isCalm is set', () => {
  const [lively, calm] = [stage(), stage(true)];
  for (const { pass } of [lively, calm]) pass(4_000);
  expect(lively.angle()).toBeCloseTo((2 * Math.PI) / 10, 1);
  expect(calm.angle()).toBe(0);
});

test.each([
  ['is lifted immediately keeps it turning', 140, true],
  ['rests before it is lifted leaves it still', 300, false],
])('a finger that turns a model and %s', (_, endMs, goesOn) => {
  const { turner, angle, pass, at } = stage(true);
  turner.down(at(0, 0));
  for (let step = 1; step <= 6; step++) turner.move(at(step * 20, step * 20));
  const turned = angle();
  expect(turned).toBeGreaterThan(0.5);
  turner.up(at(120, endMs));
  pass(200);
  expect(angle() > turned).toBe(goesOn);
});

test.each([
  ['after a double tap', true, 4_000],
  ['after some seconds without input', false, 12_000],
])('a model returns to its original rotation %s', (_, isTapped, waitMs) => {
  const { turner, angle, pass, at } = stage(true);
  turner.turnBy(1, 0, 0);
  for (const ms of isTapped ? [10, 200] : []) {
    turner.down(at(50, ms));
    turner.up(at(52, ms + 50));
  }
  pass(isTapped ? 100 : 4_900);
  expect(angle()).toBeGreaterThan(0.5);
  pass(waitMs);
  expect(angle()).toBeCloseTo(0, 2);
});
