import { expect, test } from 'vitest';
import { centeredCrop, moveCrop, resizeCrop, type CropHandle, type CropRect } from './crop-geometry.ts';

const BOUNDS = { width: 300, height: 200 };
const rect = (x: number, y: number, width: number, height: number): CropRect => ({ x, y, width, height });

test('a frame begins as large as it can, in the middle, and moves no further than the edges', () => {
  expect(centeredCrop(BOUNDS)).toEqual(rect(0, 0, 300, 200));
  expect(centeredCrop(BOUNDS, 1)).toEqual(rect(50, 0, 200, 200));
  expect(moveCrop(rect(50, 0, 200, 200), 500, -10, BOUNDS)).toEqual(rect(100, 0, 200, 200));
});

test.each<[string, CropHandle, number, number, number | undefined, CropRect]>([
  ['the edge that is named', 'w', 20, 99, undefined, rect(120, 50, 80, 100)],
  ['both edges of a corner', 'se', 10, -10, undefined, rect(100, 50, 110, 90)],
  ['an edge up to the picture’s end', 'e', 900, 0, undefined, rect(100, 50, 200, 100)],
  ['an edge no further than the opposite one', 'n', 0, 900, undefined, rect(100, 147, 100, 3)],
  ['a square’s corner up to the largest square beside the other corner', 'se', 900, 10, 1, rect(100, 50, 150, 150)],
  ['a square by the finger’s longer way', 'nw', 10, 30, 1, rect(130, 80, 70, 70)],
  ['a square’s edge around the middle', 's', 0, 20, 1, rect(90, 50, 120, 120)],
  ['a square no smaller than allowed', 'e', -900, 0, 1, rect(100, 98.5, 3, 3)],
])('a handle moves %s', (_, handle, dx, dy, aspect, expected) => {
  expect(resizeCrop(rect(100, 50, 100, 100), handle, dx, dy, BOUNDS, aspect, 3)).toEqual(expected);
});
