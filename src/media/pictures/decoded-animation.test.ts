import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DecodedAnimation } from './decoded-animation.ts';
import { smallerSize } from './smaller-size.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function animate(repetitions: number) {
  const close = vi.fn<() => void>();
  const frames = ['a', 'b', 'c'].map((name) => ({ name, close }) as unknown as ImageBitmap);
  const animation = new DecodedAnimation({ width: 2, height: 2, frames, durations: [100, 50, 100], repetitions });
  const seen: string[] = [];
  const watch = () => animation.watch((frame) => seen.push((frame as unknown as { name: string }).name));
  return { animation, seen, watch, close };
}

test('each frame is shown for its duration, and the last one stays after the last repetition', () => {
  const { seen, watch } = animate(1);
  watch();
  vi.advanceTimersByTime(2_000);
  expect(seen.join('')).toBe('abcabc');
  watch();
  vi.advanceTimersByTime(2_000);
  expect(seen.join('')).toBe('abcabcc');
});

test('an animation pauses without watchers and resumes at the same frame', () => {
  const { animation, seen, watch, close } = animate(Infinity);
  const stop = watch();
  vi.advanceTimersByTime(120);
  stop();
  vi.advanceTimersByTime(1_000);
  expect(vi.getTimerCount()).toBe(0);
  watch();
  vi.advanceTimersByTime(60);
  expect(seen.join('')).toBe('abbc');
  animation.close();
  expect([vi.getTimerCount(), close.mock.calls.length]).toEqual([0, 3]);
});

test.each([
  [1000, 500, 128, { width: 256, height: 128 }],
  [40, 40, 64, undefined],
  [96, 200, 64, undefined],
  [97, 200, 64, { width: 64, height: 132 }],
])('smallerSize for an image of %i by %i, shown at %i pixels, returns %o', (width, height, shortSide, size) =>
  expect(smallerSize(width, height, shortSide)).toEqual(size),
);
