import { expect, test } from 'vitest';
import {
  addItem,
  endItem,
  moveItem,
  playItem,
  removeItem,
  skipBy,
  steerItem,
  type WatchChange,
} from './change-queue.ts';
import { NOTHING_WATCHED } from './watch-state.ts';

/** The queue with the current video in brackets, and the position in it. */
function outcome(change: WatchChange, ids: string, current: number): string {
  const queue = Array.from(ids, (id) => ({ id }));
  const next = change({ ...NOTHING_WATCHED, queue, current, playing: true, time: 30, rate: 2 });
  if (!next) return 'nothing';
  const shown = next.queue.map(({ id }, index) => (index === next.current ? `[${id}]` : id)).join('');
  return `${shown} ${next.playing ? 'plays' : 'rests'} at ${next.time}`;
}

test.each([
  ['the first video starts at once', addItem({ id: 'a' }), '', -1, '[a] plays at 0'],
  ['a further one waits', addItem({ id: 'c' }), 'ab', 0, '[a]bc plays at 30'],
  ['any can be played', playItem(2), 'abc', 0, 'ab[c] plays at 0'],
  ['there is nothing before the first', skipBy(-1), 'ab', 0, 'nothing'],
  ['the current one stays current when it moves', moveItem(0, 1), 'abc', 0, 'b[a]c plays at 30'],
  ['and when another one does', moveItem(1, -1), 'abc', 0, 'b[a]c plays at 30'],
  ['the last one moves no further', moveItem(2, 1), 'abc', 0, 'nothing'],
  ['one before it goes', removeItem(0), 'abc', 1, '[b]c plays at 30'],
  ['the next takes the place of the current one, from its beginning', removeItem(1), 'abc', 1, 'a[c] plays at 0'],
  ['or the one before it', removeItem(1), 'ab', 1, '[a] plays at 0'],
  ['the only one goes', removeItem(0), 'a', 0, ' rests at 0'],
  ['at its end the next one follows', endItem('a', 60), 'ab', 0, 'a[b] plays at 0'],
  ['the last one stays at its end', endItem('b', 60), 'ab', 1, 'a[b] rests at 60'],
  ['others have gone on already', endItem('a', 60), 'abc', 1, 'nothing'],
  ['a player of this video', steerItem('b', { playing: false, time: 9 }), 'ab', 1, 'a[b] rests at 9'],
  ['a player of another video', steerItem('a', { playing: false, time: 9 }), 'ab', 1, 'nothing'],
])('%s', (_, change, ids, current, expected) => expect(outcome(change, ids, current)).toBe(expected));
