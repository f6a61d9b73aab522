import { beforeEach, expect, test, vi } from 'vitest';
import { emptyOwedOrigins, noteAppOrigin, oweAppOrigins } from './app-origins.ts';

beforeEach(() => {
  localStorage.clear();
  vi.useFakeTimers();
  return () => vi.useRealTimers();
});

test('after a logout each mini-app’s storage is erased, and an unreachable mini-app is retried', async () => {
  for (const id of ['near', 'far', 'near']) noteAppOrigin(id, 'ana');
  noteAppOrigin('of another account', 'bo');
  oweAppOrigins('ana');
  const asked: string[] = [];
  const answer = () => {
    for (const frame of document.querySelectorAll('iframe')) {
      const name = new URL(frame.src).host.split('.')[0]!;
      asked.push(name);
      const source = {
        postMessage: ({ method }: { readonly method: string }) => {
          if (method === 'erase' && name === 'near') say('erased');
        },
      } as Window;
      // This environment doesn't load pages.
      Object.defineProperty(frame, 'contentWindow', { value: source });
      const say = (method: string) =>
        window.dispatchEvent(new MessageEvent('message', { data: { jsonrpc: '2.0', method }, source }));
      say('ready');
    }
  };
  for (let start = 0; start < 2; start++) {
    const emptying = emptyOwedOrigins();
    answer();
    await vi.runAllTimersAsync();
    await emptying;
  }
  expect(asked).toEqual(['near', 'far', 'far']);
  expect(document.querySelectorAll('iframe')).toHaveLength(0);
});
