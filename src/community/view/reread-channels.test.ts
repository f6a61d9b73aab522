import { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep, steadyMs } from '#src/core/clock.ts';
import { rereadSoon } from './reread-channels.ts';

test.each([
  ['4 s after a read of a second', 1_000, 5_000],
  ['10 s after a read of half a minute', 30_000, 40_000],
])('while changes continue, rereadSoon reads again %s', async (_, readMs, secondReadMs) => {
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const startMs = steadyMs();
  const reads: number[] = [];
  const read = async () => {
    reads.push(steadyMs() - startMs);
    await sleep(readMs);
  };
  const client = new QueryClient();
  while (reads.length < 2) {
    void rereadSoon(client, ['list'], ['channel'], read);
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(reads[1]! / 1_000).toBeCloseTo(secondReadMs / 1_000, 0);
});
