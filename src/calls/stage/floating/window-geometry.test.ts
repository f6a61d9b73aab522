import { expect, test } from 'vitest';
import { clampWindowPosition, clampWindowWidth, placeWindow, WINDOW_SHAPES, windowHeight } from './window-geometry.ts';

const { desktop, mobile } = WINDOW_SHAPES;
const wide = { left: 12, top: 12, width: 1256, height: 776 };
const phone = { left: 8, top: 55, width: 374, height: 717 };

test.each([
  ['a wide area', desktop, wide, 'width 320, largest 960, at 948,458'],
  ['a low area', desktop, { ...wide, width: 576, height: 476 }, 'width 320, largest 576, at 268,158'],
  ['an area that is too narrow', desktop, { ...wide, width: 226 }, 'width 280, largest 280, at 12,480.5'],
  ['the area of a phone', mobile, phone, 'width 260, largest 374, at 122,521.75'],
])('the default size and position of the call window in %s', (_, shape, area, expected) => {
  const width = clampWindowWidth(shape, area, shape.defaultWidth);
  const { x, y } = clampWindowPosition(area, width, windowHeight(width, shape.barsHeight));
  expect(`width ${width}, largest ${clampWindowWidth(shape, area, 5_000)}, at ${x},${y}`).toBe(expected);
});

test('clampWindowPosition keeps a dragged window inside its area', () => {
  expect(clampWindowPosition(wide, 320, 258, { x: -50, y: 5_000 })).toEqual({ x: 12, y: 530 });
});

test.each([
  ['stays where the user has put it', 717, 500],
  ['stands above the message box while the keyboard pushes it up', 373, 178],
])('a window %s', (_, height, y) => {
  expect(placeWindow({ ...phone, height }, 260, 178, { x: 20, y: 500 })).toEqual({ x: 20, y });
});
