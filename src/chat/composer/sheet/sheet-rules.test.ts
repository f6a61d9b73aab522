import { expect, test } from 'vitest';
import { overlayOpacity, pickReleaseSnap, releaseSpeed, sheetSnaps, splitDragDelta } from './sheet-rules.ts';

const SNAPS = sheetSnaps(800);

test('a sheet shows a good half at first, and always hides some of itself', () => {
  expect([800, 400].map((height) => sheetSnaps(height).peek)).toEqual([352, 80]);
  expect([800, 352, 0].map((offset) => overlayOpacity(offset, SNAPS))).toEqual([0, 0.45, 0.8]);
});

test.each([
  [500, 0, 'closed'],
  [480, 0, 'peek'],
  [170, 0, 'full'],
  [600, -0.5, 'full'],
  [345, 0.5, 'closed'],
  [300, 0.5, 'peek'],
])('let go %i pixels down at speed %f it goes to %s', (offset, speed, snap) =>
  expect(pickReleaseSnap(offset, speed, SNAPS)).toBe(snap),
);

test.each([
  ['up: first the sheet, then its content', -100, 60, 0, { offset: 0, scrollTop: 40 }],
  ['down: first the content, then the sheet', 100, 0, 30, { offset: 70, scrollTop: 0 }],
  ['down: no further than off the screen', 900, 100, 0, { offset: 800, scrollTop: 0 }],
])('a finger moves %s', (_, dy, offset, scrollTop, expected) =>
  expect(splitDragDelta(dy, offset, scrollTop, SNAPS)).toEqual(expected),
);

test('only the last moments of a touch make its speed', () => {
  const samples = [
    { y: 0, ms: 0 },
    { y: 500, ms: 200 },
    { y: 520, ms: 240 },
  ];
  expect([releaseSpeed(samples, 250), releaseSpeed(samples, 600)]).toEqual([0.5, 0]);
});
