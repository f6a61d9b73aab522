import { expect, test } from 'vitest';
import { clampZoom, NO_ZOOM, zoomByPinch, zoomByTap, zoomByWheel, type Zoom } from './plan-zoom.ts';

/** An image as wide as the visible area, and half as high. */
const SPACE = { image: { width: 400, height: 200 }, area: { width: 400, height: 400 } };
const zoomed = (scale: number, x = 0, y = 0): Zoom => ({ scale, x, y });
const fingers = (distance: number, x = 0, y = 0) => ({ distance, middle: { x, y } });

test.each<[string, Zoom, Zoom]>([
  [
    'two taps keep what they hit under the finger',
    zoomByTap(NO_ZOOM, { x: 100, y: 20 }, SPACE),
    zoomed(2.5, -150, -30),
  ],
  [
    'two taps at the edge show nothing beyond it',
    zoomByTap(NO_ZOOM, { x: 200, y: 200 }, SPACE),
    zoomed(2.5, -300, -50),
  ],
  ['two taps on a zoomed picture go back', zoomByTap(zoomed(1.2, 9, 0), { x: 1, y: 1 }, SPACE), NO_ZOOM],
  ['fingers zoom and move', zoomByPinch(NO_ZOOM, fingers(100), fingers(200, 30, 9), SPACE), zoomed(2, 30, 0)],
  ['fingers end at 8', zoomByPinch(zoomed(5), fingers(10), fingers(90), SPACE), zoomed(8)],
  ['fingers end at 1', zoomByPinch(zoomed(2, 50, 0), fingers(90), fingers(10), SPACE), zoomed(1)],
  ['a wheel that stands still zooms out', zoomByWheel(zoomed(2), 0, SPACE), zoomed(1.8)],
  ['a wheel brings it home', zoomByWheel(zoomed(1.05, 4, 0), 3, SPACE), NO_ZOOM],
  ['a picture lower than its place stays in the middle', clampZoom(zoomed(1.5, 500, 90), SPACE), zoomed(1.5, 100, 0)],
])('%s', (_, { scale, x, y }, expected) => {
  expect(scale).toBeCloseTo(expected.scale);
  expect([x + 0, y + 0]).toEqual([expected.x, expected.y]);
});
