import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createPacedUpdates } from './paced-updates.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('updates go one a second, too many are refused, and the waiting ones go when the app is closed', async () => {
  const sent: number[] = [];
  const updates = createPacedUpdates();
  const outcomes = Array.from({ length: 12 }, (_, at) => updates.add(() => void sent.push(at)));
  await expect(outcomes[11]).rejects.toThrow('Only one update a second');
  expect(sent).toEqual([0]);
  vi.advanceTimersByTime(2_000);
  expect(sent).toEqual([0, 1, 2]);
  updates.end();
  expect(sent).toHaveLength(11);
  vi.advanceTimersByTime(5_000);
  expect(sent).toHaveLength(11);
});

test('an update that can not be sent fails, and keeps back no other', async () => {
  const updates = createPacedUpdates();
  const refused = updates.add(() => {
    throw new Error('too long');
  });
  const next = updates.add(() => {});
  await expect(refused).rejects.toThrow('too long');
  vi.advanceTimersByTime(1_000);
  await next;
});
