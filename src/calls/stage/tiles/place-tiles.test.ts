import { expect, test } from 'vitest';
import { placeTiles } from './place-tiles.ts';
import type { StageTile } from './plan-tiles.ts';

const area = { width: 640, height: 400 };
const tile = (key: string): StageTile =>
  ({ key, kind: key.split(':')[1], participant: { isLocal: key.startsWith('me') } }) as unknown as StageTile;

test.each([
  ['one tile fills the area', ['ana:camera'], undefined, 1, { 'ana:camera': 'grid 0,20 640x360' }],
  [
    'the last of three tiles is centred below the others',
    ['me:camera', 'ana:camera', 'ben:avatar'],
    undefined,
    3,
    { 'me:camera': 'grid 0,18 316x178', 'ana:camera': 'grid 324,18 316x178', 'ben:avatar': 'grid 162,204 316x178' },
  ],
  [
    'in a call of two, the peer fills the area and the user’s own camera is in the corner',
    ['me:camera', 'ana:camera'],
    undefined,
    2,
    { 'ana:camera': 'main 0,0 640x400', 'me:camera': 'self 460,290 160x90' },
  ],
  [
    'in a call of two, the user’s own avatar is hidden if only the peer has a camera',
    ['ana:camera', 'me:avatar'],
    undefined,
    2,
    { 'ana:camera': 'main 0,0 640x400' },
  ],
  [
    'in a call of two, a shared screen switches to the grid',
    ['me:screen', 'ana:avatar'],
    undefined,
    2,
    { 'me:screen': 'grid 146,0 348x196', 'ana:avatar': 'grid 146,204 348x196' },
  ],
  [
    'a focused tile is placed above a strip of the others',
    ['me:camera', 'ana:screen', 'ana:avatar'],
    'ana:screen',
    2,
    { 'ana:screen': 'main 0,0 640x302', 'me:camera': 'strip 0,310 160x90', 'ana:avatar': 'strip 168,310 160x90' },
  ],
])('placeTiles: %s', (_, keys, focused, people, expected) => {
  const { places } = placeTiles(keys.map(tile), area, { focusedKey: focused, peopleCount: people });
  const shown = [...places].map(([key, { role, left, top, width, height }]) => [
    key,
    `${role} ${[left, top].map(Math.round).join(',')} ${[width, height].map(Math.round).join('x')}`,
  ]);
  expect(Object.fromEntries(shown)).toEqual(expected);
});

test('placeTiles makes a long strip wider than the area, and omits the strip in a low area', () => {
  const tiles = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => tile(`${name}:camera`));
  const focus = { focusedKey: 'a:camera', peopleCount: 6 };
  expect(placeTiles(tiles, area, focus).width).toBe(5 * 168 - 8);
  expect(placeTiles(tiles, { width: 640, height: 150 }, focus).places.size).toBe(1);
});
