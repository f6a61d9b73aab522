import { expect, test, vi } from 'vitest';
import { startBackgroundTimers } from './background-timers.ts';

test('a timer fires once, or repeatedly until it is cleared', async () => {
  const { clear, set } = await startBackgroundTimers();
  const [once, never] = [vi.fn<() => void>(), vi.fn<() => void>()];
  set(once, 5, false);
  clear(set(never, 5, false));
  await new Promise<void>((resolve) => {
    let times = 0;
    const repeating = set(
      () => {
        if (++times < 3) return;
        clear(repeating);
        resolve();
      },
      10,
      true,
    );
  });
  expect([once, never].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});
