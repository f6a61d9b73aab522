import { expect, test } from 'vitest';
import { clampZoom, NO_ZOOM, zoomByPinch, zoomByTap, zoomByWheel, type Zoom } from './plan-zoom.ts';

/** An image as wide as the visible area, and half as high. */
const SPACE = { image: { width: 400, height: 200 }, area: { width: 400, height: 400 } };
const zoomed = (scale: number, x = 0, y = 0): Zoom => ({ scale, x, y });
const fingers = (distance: number, x = 0, y = 0) => ({ distance, middle: { x, y } });

test.each<[string, Zoom, Zoom]>([
  [
    'a double tap keeps the tapped point in place',
    zoomByTap(NO_ZOOM, { x: 100, y: 20 }, SPACE),
    zoomed(2.5, -150, -30),
  ],
  [
    'a double tap at the edge shows nothing beyond the image',
    zoomByTap(NO_ZOOM, { x: 200, y: 200 }, SPACE),
    zoomed(2.5, -300, -50),
  ],
  ['a double tap on a zoomed image resets the zoom', zoomByTap(zoomed(1.2, 9, 0), { x: 1, y: 1 }, SPACE), NO_ZOOM],
  ['a pinch zooms and pans', zoomByPinch(NO_ZOOM, fingers(100), fingers(200, 30, 9), SPACE), zoomed(2, 30, 0)],
  ['a pinch zooms to 8 at most', zoomByPinch(zoomed(5), fingers(10), fingers(90), SPACE), zoomed(8)],
  ['a pinch zooms to 1 at least', zoomByPinch(zoomed(2, 50, 0), fingers(90), fingers(10), SPACE), zoomed(1)],
  ['a wheel event without a distance zooms out', zoomByWheel(zoomed(2), 0, SPACE), zoomed(1.8)],
  ['a wheel event back to the original size resets the position', zoomByWheel(zoomed(1.05, 4, 0), 3, SPACE), NO_ZOOM],
  [
    'an image lower than the visible area stays vertically centred',
    clampZoom(zoomed(1.5, 500, 90), SPACE),
    zoomed(1.5, 100, 0),
  ],
])('zoom: %s', (_, { scale, x, y }, expected) => {
  expect(scale).toBeCloseTo(expected.scale);
  expect([x + 0, y + 0]).toEqual([expected.x, expected.y]);
});
