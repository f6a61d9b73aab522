import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Autosave } from './autosave.ts';

interface Values {
  readonly name: string;
  readonly about: string;
}

const saved: Partial<Values>[] = [];
/** What the user saw before the last change that was saved. */
let seen: Values;
let answer: () => Promise<void>;
let autosave: Autosave<Values>;
let end: () => void;
const failures: unknown[] = [];

beforeEach(() => {
  vi.useFakeTimers();
  saved.length = 0;
  failures.length = 0;
  answer = () => Promise.resolve();
  autosave = new Autosave<Values>({ name: 'Ana', about: '' });
  end = autosave.start({
    wrongKeys: ({ about }) => (about === 'wrong' ? ['about'] : []),
    save: async (values, keys, before) => {
      seen = before;
      saved.push(Object.fromEntries(keys.map((key) => [key, values[key]])));
      await answer();
    },
    onFailure: (error) => failures.push(error),
  });
});
afterEach(() => vi.useRealTimers());

const status = () => autosave.getState().status;

test('typing is saved once after a pause, with only the changed values', async () => {
  for (const name of ['An', 'Ann', 'Anna']) {
    autosave.change({ name });
    await vi.advanceTimersByTimeAsync(600);
  }
  expect([status(), saved]).toEqual(['pending', []]);
  await vi.advanceTimersByTimeAsync(100);
  expect([status(), saved]).toEqual(['saved', [{ name: 'Anna' }]]);
});

test('a value that was changed back is not saved', async () => {
  autosave.change({ name: 'An' });
  autosave.change({ name: 'Ana' });
  await vi.runAllTimersAsync();
  expect([status(), saved]).toEqual(['saved', []]);
});

test('a value changed during a save is saved next, even if it is the original one', async () => {
  answer = () => new Promise((resolve) => setTimeout(resolve, 50_000));
  autosave.change({ name: 'Anna' });
  await vi.advanceTimersByTimeAsync(1_000);
  autosave.change({ name: 'Ana' });
  autosave.load({ name: 'Someone', about: 'Elsewhere' });
  await vi.advanceTimersByTimeAsync(45_000);
  expect([status(), autosave.getState().values]).toEqual(['delayed', { name: 'Ana', about: 'Elsewhere' }]);
  await vi.runAllTimersAsync();
  expect([status(), saved]).toEqual(['saved', [{ name: 'Anna' }, { name: 'Ana' }]]);
});

test('save receives the values that the user saw, not those loaded while the user was typing', async () => {
  autosave.change({ about: 'Roofs' });
  autosave.load({ name: 'Anna', about: 'Cables' });
  await vi.runAllTimersAsync();
  expect([saved, seen.about]).toEqual([[{ about: 'Roofs' }], '']);
  autosave.change({ about: 'Roofs and cables', name: 'An' });
  await vi.runAllTimersAsync();
  expect(seen).toEqual({ name: 'Anna', about: 'Roofs' });
});

test('an invalid value doesn’t keep other values from being saved', async () => {
  autosave.change({ name: 'Anna', about: 'wrong' });
  await vi.runAllTimersAsync();
  expect([status(), saved]).toEqual(['pending', [{ name: 'Anna' }]]);
  autosave.change({ about: 'right' });
  await vi.runAllTimersAsync();
  expect([status(), saved.at(-1)]).toEqual(['saved', { about: 'right' }]);
});

test('a failed save is reported once and can be retried, and the disposer saves immediately', async () => {
  answer = () => Promise.reject(new Error('no relay'));
  autosave.change({ name: 'Anna' });
  await vi.runAllTimersAsync();
  expect([status(), failures.length]).toEqual(['error', 1]);
  answer = () => Promise.resolve();
  await autosave.saveNow();
  expect(status()).toBe('saved');
  autosave.change({ about: 'Roofs' });
  end();
  expect(saved).toEqual([{ name: 'Anna' }, { name: 'Anna' }, { about: 'Roofs' }]);
});
