import { expect, test } from 'vitest';
import { audioAvatarSize } from './audio-avatar-size.ts';
import { pickVisiblePeople } from './pick-visible-people.ts';
import { tileGridLayout } from './tile-grid-layout.ts';

test.each([
  ['one', 1, 1000, 600, { cols: 1, tileW: 1000, tileH: 562.5 }],
  ['five', 5, 1000, 600, { cols: 2, tileW: 346.07, tileH: 194.67 }],
  ['a tall area', 4, 300, 900, { cols: 1, tileW: 300, tileH: 168.75 }],
  ['an area narrower than its gaps', 3, 10, 5, { cols: 1, tileW: 0, tileH: 0 }],
  ['nobody', 0, 1000, 600, { cols: 1, tileW: 0, tileH: 0 }],
  ['an area without width', 3, 0, 600, { cols: 1, tileW: 0, tileH: 0 }],
])('tileGridLayout makes the tiles as large as possible: %s', (_, count, width, height, { cols, tileW, tileH }) => {
  const layout = tileGridLayout(count, width, height, 8);
  expect(layout).toEqual({ cols, tileW: expect.closeTo(tileW), tileH: expect.closeTo(tileH) });
});

test('pickVisiblePeople prefers streams, raised hands and recent speakers, and keeps the order', () => {
  const quiet = { streaming: false, handRaised: false, lastSpokeAt: undefined };
  const people = [
    { name: 'a', ...quiet },
    { name: 'b', ...quiet, lastSpokeAt: 60_000 },
    { name: 'c', ...quiet, lastSpokeAt: 95_000 },
    { name: 'd', ...quiet, lastSpokeAt: 99_000 },
    { name: 'e', ...quiet, handRaised: true },
    { name: 'f', ...quiet, streaming: true },
  ];
  const pick = (capacity: number) =>
    pickVisiblePeople(people, capacity, (person) => person, 100_000)
      .map(({ name }) => name)
      .join('');
  expect([6, 5, 4, 3, 2, 1, 0, -1].map(pick)).toEqual(['abcdef', 'acdef', 'cdef', 'def', 'ef', 'f', '', '']);
});

test('audioAvatarSize decreases with the number of people', () => {
  const sizes = (theater: boolean, wide: boolean) =>
    [1, 2, 3, 4, 5, 6, 7, 9, 10].map((count) => audioAvatarSize(count, theater, wide)).join(' ');
  expect(sizes(true, false)).toBe('xl xl xl xl lg lg lg lg md');
  expect(sizes(false, true)).toBe('lg lg lg lg lg lg md md md');
  expect(sizes(false, false)).toBe('md md sm sm xs xs xs xs xs');
});
