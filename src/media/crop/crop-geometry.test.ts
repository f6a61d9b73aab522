import { expect, test } from 'vitest';
import { centeredCrop, moveCrop, resizeCrop, type CropHandle, type CropRect } from './crop-geometry.ts';

const BOUNDS = { width: 300, height: 200 };
const rect = (x: number, y: number, width: number, height: number): CropRect => ({ x, y, width, height });

test('a crop area starts centred at its largest size, and cannot move beyond the image', () => {
  expect(centeredCrop(BOUNDS)).toEqual(rect(0, 0, 300, 200));
  expect(centeredCrop(BOUNDS, 1)).toEqual(rect(50, 0, 200, 200));
  expect(moveCrop(rect(50, 0, 200, 200), 500, -10, BOUNDS)).toEqual(rect(100, 0, 200, 200));
});

test.each<[string, CropHandle, number, number, number | undefined, CropRect]>([
  ['only the edge it belongs to', 'w', 20, 99, undefined, rect(120, 50, 80, 100)],
  ['both edges of a corner', 'se', 10, -10, undefined, rect(100, 50, 110, 90)],
  ['an edge no further than the edge of the image', 'e', 900, 0, undefined, rect(100, 50, 200, 100)],
  ['an edge no further than the opposite edge', 'n', 0, 900, undefined, rect(100, 147, 100, 3)],
  ['a corner of a square only as far as the square fits into the image', 'se', 900, 10, 1, rect(100, 50, 150, 150)],
  ['a corner of a square by the longer of the two distances', 'nw', 10, 30, 1, rect(130, 80, 70, 70)],
  ['an edge of a square, which stays centred on the other axis', 's', 0, 20, 1, rect(90, 50, 120, 120)],
  ['an edge of a square no further than the minimum size', 'e', -900, 0, 1, rect(100, 98.5, 3, 3)],
])('resizeCrop moves %s', (_, handle, dx, dy, aspect, expected) => {
  expect(resizeCrop(rect(100, 50, 100, 100), handle, dx, dy, BOUNDS, aspect, 3)).toEqual(expected);
});
