import { expect, test } from 'vitest';
import type { EventId } from '#src/core/contracts/ids.ts';
import { addToQuarantine } from './quarantine.ts';

const DAY_MS = 86_400_000;
const NOW = 100 * DAY_MS;
const found = (id: string, ms: number) => [[id as EventId, ms]] as const;
const full = Object.fromEntries(Array.from({ length: 1_000 }, (_, index) => [`m${index}`, NOW - index]));

test('addToQuarantine keeps the newest 1,000 messages of the last thirty days', () => {
  expect(addToQuarantine({ old: NOW - 31 * DAY_MS }, found('new', NOW), NOW)).toEqual({ new: NOW });
  const next = addToQuarantine(full, found('new', NOW), NOW);
  expect([Object.keys(next ?? {}).length, next?.['new'], next?.['m999']]).toEqual([1_000, NOW, undefined]);
});

test('addToQuarantine removes a message that is no longer spam', () =>
  expect(addToQuarantine({ a: NOW, b: NOW }, [['a' as EventId, undefined]], NOW)).toEqual({ b: NOW }));

test.each([
  ['a message that is too old', {}, found('old', NOW - 31 * DAY_MS)],
  ['a message older than a full list of 1,000', full, found('older', NOW - 2_000)],
  ['a message that is already listed', { m: NOW }, found('m', NOW)],
])('addToQuarantine returns undefined for %s', (_, quarantine, messages) =>
  expect(addToQuarantine(quarantine, messages, NOW)).toBeUndefined(),
);
