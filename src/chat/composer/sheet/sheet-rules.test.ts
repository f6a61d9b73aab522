import { expect, test } from 'vitest';
import { overlayOpacity, pickReleaseSnap, releaseSpeed, sheetSnaps, splitDragDelta } from './sheet-rules.ts';

const SNAPS = sheetSnaps(800);

test('an opened sheet shows more than half of its height, and dims the page by its offset', () => {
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
])('a sheet released at %i px with speed %f snaps to %s', (offset, speed, snap) =>
  expect(pickReleaseSnap(offset, speed, SNAPS)).toBe(snap),
);

test.each([
  ['up: first the sheet, then its content', -100, 60, 0, { offset: 0, scrollTop: 40 }],
  ['down: first the content, then the sheet', 100, 0, 30, { offset: 70, scrollTop: 0 }],
  ['down: not past the bottom of the screen', 900, 100, 0, { offset: 800, scrollTop: 0 }],
])('splitDragDelta drags %s', (_, dy, offset, scrollTop, expected) =>
  expect(splitDragDelta(dy, offset, scrollTop, SNAPS)).toEqual(expected),
);

test('releaseSpeed uses only the last samples of a touch', () => {
  const samples = [
    { y: 0, ms: 0 },
    { y: 500, ms: 200 },
    { y: 520, ms: 240 },
  ];
  expect([releaseSpeed(samples, 250), releaseSpeed(samples, 600)]).toEqual([0.5, 0]);
});
