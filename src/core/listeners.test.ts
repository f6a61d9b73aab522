import { expect, test, vi } from 'vitest';
import { Listeners, ListenersByKey } from './listeners.ts';

test('notify logs the error of a failing listener, and calls all others', () => {
  const failure = new Error('broken');
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  const changes = new Listeners<[what: string]>();
  const hear = vi.fn<(what: string) => void>();
  changes.subscribe(() => {
    throw failure;
  });
  changes.subscribe(hear);
  changes.notify('news');
  expect(hear).toHaveBeenCalledExactlyOnceWith('news');
  expect(report).toHaveBeenCalledExactlyOnceWith(failure);
  report.mockRestore();
});

test('each subscription is released separately, also during notify', () => {
  const changes = new Listeners();
  const hear = vi.fn<() => void>();
  const releases = [changes.subscribe(() => releases[2]?.()), changes.subscribe(hear), changes.subscribe(hear)];
  changes.notify();
  expect(hear).toHaveBeenCalledOnce();
  expect(changes.size).toBe(2);
});

test('ListenersByKey notifies only listeners of the key, and drops keys without listeners', () => {
  const changes = new ListenersByKey<string>();
  const hear = vi.fn<() => void>();
  const release = changes.subscribe('a', hear);
  changes.notify('b');
  expect(hear).not.toHaveBeenCalled();
  release();
  const again = changes.subscribe('a', hear);
  release(); // Must not end the later subscription.
  changes.notify('a');
  expect(hear).toHaveBeenCalledOnce();
  again();
  expect(changes.keys).toEqual([]);
});
