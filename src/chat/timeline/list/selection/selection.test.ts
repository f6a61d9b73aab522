import { expect, test } from 'vitest';
import { dragSelection } from './message-selection.ts';
import { quoteButtonPosition } from './quote-button-position.ts';

const VIEW = { width: 400, height: 800 };

test.each([
  ['above the text', { top: 300, bottom: 320, left: 100, right: 300 }, false, { x: 200, y: 256 }],
  ['below a text at the top edge', { top: 40, bottom: 60, left: 100, right: 300 }, false, { x: 200, y: 68 }],
  ['away from the left edge', { top: 300, bottom: 320, left: 0, right: 20 }, false, { x: 64, y: 256 }],
  ['away from the right edge', { top: 300, bottom: 320, left: 380, right: 400 }, false, { x: 336, y: 256 }],
  [
    'below the selection handles on a touch screen',
    { top: 300, bottom: 320, left: 100, right: 300 },
    true,
    { x: 200, y: 352 },
  ],
  [
    'above the selection handles at the bottom edge',
    { top: 700, bottom: 721, left: 100, right: 300 },
    true,
    { x: 200, y: 596 },
  ],
  ['within the view beside a tall text', { top: 50, bottom: 790, left: 100, right: 300 }, true, { x: 200, y: 8 }],
])('the quote button is placed %s', (_, rect, touch, place) =>
  expect(quoteButtonPosition(rect, touch, VIEW)).toEqual(place),
);

test.each([
  ['selects the rows that it crosses', ['e'], 0, 2, 'abce'],
  ['deselects them if it began on a selected row', ['a', 'b', 'e'], 0, 2, 'e'],
  ['works upwards', [], 3, 2, 'cd'],
])('a drag %s', (_, before, anchor, current, after) => {
  const selected = dragSelection(new Set(before), ['a', 'b', 'c', 'd', 'e'], anchor, current);
  expect([...selected].sort().join('')).toBe(after);
});
