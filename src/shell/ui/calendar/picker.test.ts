import { expect, test } from 'vitest';
import { createEnglishIntl } from '#src/i18n/app-intl.ts';
import { HALF_HOUR_SLOTS, parsePickerValue, slotLabel, toDateTimeValue, toDateValue } from './picker-values.ts';
import { formatPickerValue } from './picker-words.ts';

test.each([
  ['a date', '2026-05-01', new Date(2026, 4, 1)],
  ['a date with a time', '2026-05-01T18:07', new Date(2026, 4, 1, 18, 7)],
  ['nothing', '', undefined],
  ['words', 'tomorrow', undefined],
])('parsePickerValue reads %s in local time', (_, text, date) => {
  expect(parsePickerValue(text)).toEqual(date);
  expect(date ? [toDateValue(date), toDateTimeValue(date)] : [text]).toContain(text);
});

test('the time slots of a day are half an hour apart, in the clock format of the language', () => {
  expect(HALF_HOUR_SLOTS.map((slot) => slotLabel(slot, 'de')).at(-1)).toBe('23:30');
  const labels = HALF_HOUR_SLOTS.map((slot) => slotLabel(slot, 'en').replace('\u202f', ' '));
  expect(labels).toHaveLength(48);
  expect([0, 1, 24, 25, 47].map((index) => labels[index])).toEqual([
    '12:00 AM',
    '12:30 AM',
    '12:00 PM',
    '12:30 PM',
    '11:30 PM',
  ]);
});

test.each([
  ['en-US', 'Fri, May 1, 2026 at 6:30 PM'],
  ['de-AT', 'Fr., 1. Mai 2026 at 18:30'],
  ['ru', 'пт, 1 мая 2026 г. at 18:30'],
])('formatPickerValue in %s returns %s', (locale, text) => {
  const intl = { ...createEnglishIntl(), locale };
  expect(formatPickerValue(intl, new Date(2026, 4, 1, 18, 30), 'datetime').replace('\u202f', ' ')).toBe(text);
  expect(formatPickerValue(intl, undefined, 'date')).toBe('Pick a date');
});
