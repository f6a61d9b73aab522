import { QueryClient, QueryClientProvider, useInfiniteQuery } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { useEndlessCards } from './use-endless-cards.tsx';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('useEndlessCards retries a failed page less and less often, and immediately once online', async () => {
  let isDown = true;
  let pages: readonly number[] = [];
  const read = vi.fn<(page: number) => Promise<number>>(async (page) => {
    if (page > 1 && isDown) throw new Error('No relay has answered');
    return page;
  });
  function Cards() {
    const query = useInfiniteQuery({
      queryKey: ['cards'],
      queryFn: ({ pageParam }) => read(pageParam),
      initialPageParam: 1,
      getNextPageParam: (page) => page + 1,
      networkMode: 'always',
      retry: false,
    });
    pages = query.data?.pages ?? [];
    const failedMs = query.isFetchNextPageError ? query.errorUpdatedAt : undefined;
    return useEndlessCards(0, { ...query, pageCount: pages.length, failedMs }).end;
  }
  const root = createRoot(document.createElement('div'));
  const asked = async (seconds: number) => {
    read.mockClear();
    for (let passed = 0; passed < seconds; passed++) await act(() => vi.advanceTimersByTimeAsync(1_000));
    return read.mock.calls.length;
  };
  await act(async () =>
    root.render(
      <QueryClientProvider client={new QueryClient()}>
        <Cards />
      </QueryClientProvider>,
    ),
  );
  expect([await asked(60), await asked(60), await asked(300)]).toEqual([5, 1, 5]);
  isDown = false;
  act(() => void window.dispatchEvent(new Event('online')));
  await asked(1);
  expect(pages).toEqual([1, 2]);
  await act(async () => root.unmount());
});
