import { expect, test } from 'vitest';
import { dayLabel } from './day-label.ts';

const at = (text: string): number => new Date(text).getTime() / 1000;

test.each([
  ['2026-03-01T00:00', 'Today'],
  ['2026-02-28T23:59', 'Yesterday'],
  ['2026-02-27T23:59', 'February 27'],
  ['2025-03-01T12:00', 'March 1, 2025'],
])('on March 1, 2026, dayLabel for %s returns "%s"', (time, label) =>
  expect(dayLabel(at(time), at('2026-03-01T12:00'))).toBe(label),
);
