import { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { sleep, steadyMs } from '#src/core/clock.ts';
import { rereadSoon } from './reread-channels.ts';

test.each([
  ['soon after the last change', 5_000, 15_000],
  ['only now and then while changes continue', 60_000, 50_000],
])('rereadSoon reads again %s, however long a read takes', async (_, changesEndMs, secondReadMs) => {
  vi.useFakeTimers({ toFake: ['performance', 'setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const startMs = steadyMs();
  const reads: number[] = [];
  const read = async () => {
    reads.push(steadyMs() - startMs);
    await sleep(10_000);
  };
  const client = new QueryClient();
  while (reads.length < 2) {
    if (steadyMs() - startMs <= changesEndMs) void rereadSoon(client, ['list'], ['channel'], read);
    await vi.advanceTimersByTimeAsync(500);
  }
  expect(reads[1]! / 1_000).toBeCloseTo(secondReadMs / 1_000, 0);
});
