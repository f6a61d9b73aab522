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
  ['addItem plays the first video immediately', addItem({ id: 'a' }), '', -1, '[a] plays at 0'],
  ['addItem queues a further video', addItem({ id: 'c' }), 'ab', 0, '[a]bc plays at 30'],
  ['playItem plays any video in the queue', playItem(2), 'abc', 0, 'ab[c] plays at 0'],
  ['skipBy does nothing before the first video', skipBy(-1), 'ab', 0, 'nothing'],
  ['moveItem keeps the current video current when it moves', moveItem(0, 1), 'abc', 0, 'b[a]c plays at 30'],
  ['moveItem keeps the current video current when another one moves', moveItem(1, -1), 'abc', 0, 'b[a]c plays at 30'],
  ['moveItem does nothing beyond the end of the queue', moveItem(2, 1), 'abc', 0, 'nothing'],
  ['removeItem keeps the current video when an earlier one is removed', removeItem(0), 'abc', 1, '[b]c plays at 30'],
  [
    'removeItem plays the next video from its beginning when the current one is removed',
    removeItem(1),
    'abc',
    1,
    'a[c] plays at 0',
  ],
  ['removeItem plays the previous video when the current one was the last', removeItem(1), 'ab', 1, '[a] plays at 0'],
  ['removeItem stops when the only video is removed', removeItem(0), 'a', 0, ' rests at 0'],
  ['endItem plays the next video', endItem('a', 60), 'ab', 0, 'a[b] plays at 0'],
  ['endItem pauses the last video at its end', endItem('b', 60), 'ab', 1, 'a[b] rests at 60'],
  ['endItem does nothing if another video is already current', endItem('a', 60), 'abc', 1, 'nothing'],
  [
    'steerItem applies a change from the player of the current video',
    steerItem('b', { playing: false, time: 9 }),
    'ab',
    1,
    'a[b] rests at 9',
  ],
  [
    'steerItem ignores a change from the player of another video',
    steerItem('a', { playing: false, time: 9 }),
    'ab',
    1,
    'nothing',
  ],
])('%s', (_, change, ids, current, expected) => expect(outcome(change, ids, current)).toBe(expected));
