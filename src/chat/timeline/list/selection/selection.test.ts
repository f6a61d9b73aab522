import { expect, test } from 'vitest';
import { dragSelection } from './message-selection.ts';
import { quoteButtonPosition } from './quote-button-position.ts';

const VIEW = { width: 400, height: 800 };

test.each([
  ['above the text', { top: 300, bottom: 320, left: 100, right: 300 }, false, { x: 200, y: 256 }],
  ['below a text at the top', { top: 40, bottom: 60, left: 100, right: 300 }, false, { x: 200, y: 68 }],
  ['off the edges', { top: 300, bottom: 320, left: 0, right: 20 }, false, { x: 64, y: 256 }],
  ['off the other edge', { top: 300, bottom: 320, left: 380, right: 400 }, false, { x: 336, y: 256 }],
  ['below the handles of a finger', { top: 300, bottom: 320, left: 100, right: 300 }, true, { x: 200, y: 352 }],
  ['above them at the bottom', { top: 700, bottom: 721, left: 100, right: 300 }, true, { x: 200, y: 596 }],
  ['in view beside a long text', { top: 50, bottom: 790, left: 100, right: 300 }, true, { x: 200, y: 8 }],
])('the quote button floats %s', (_, rect, touch, place) =>
  expect(quoteButtonPosition(rect, touch, VIEW)).toEqual(place),
);

test.each([
  ['adds what it crosses', ['e'], 0, 2, 'abce'],
  ['removes when it began on a chosen row', ['a', 'b', 'e'], 0, 2, 'e'],
  ['works upwards', [], 3, 2, 'cd'],
])('a drag %s', (_, before, anchor, current, after) => {
  const selected = dragSelection(new Set(before), ['a', 'b', 'c', 'd', 'e'], anchor, current);
  expect([...selected].sort().join('')).toBe(after);
});
