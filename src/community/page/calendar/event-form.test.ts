import { expect, test } from 'vitest';
import { parseCalendarEvent } from '#src/chat/timeline/fold/events/calendar-events.ts';
import { calendarEventTags } from '#src/chat/timeline/fold/events/calendar-event-tags.ts';
import type { CalendarEventInput } from '#src/chat/timeline/fold/types.ts';
import { formOf, isFilledIn, newEventForm, planEvent, withFirstDay, withStart } from './event-form.ts';

const form = newEventForm(new Date(2026, 4, 1, 14, 20).getTime());
const plan = (changes: object) => planEvent({ ...form, title: ' Call ', ...changes }, 'id', 'Europe/Madrid');

test.each([
  ['in the afternoon', [14, 20], '2026-05-01T15:00', '2026-05-01T16:00'],
  ['before midnight', [23, 20], '2026-05-02T00:00', '2026-05-02T01:00'],
] as const)('an event created %s starts at the next full hour', (_, [hour, minute], start, end) => {
  const begun = newEventForm(new Date(2026, 4, 1, hour, minute).getTime());
  expect([begun.start, begun.end]).toEqual([start, end]);
  expect([isFilledIn(begun), isFilledIn({ ...begun, title: 'Call' })]).toEqual([false, true]);
});

test.each([
  ['of 90 minutes keeps its duration', '2026-05-01T16:30', '2026-05-03T10:30'],
  ['of 30 minutes lasts an hour afterwards', '2026-05-01T15:30', '2026-05-03T10:00'],
  ['without an end gets one', '', '2026-05-03T10:00'],
])('moving an event %s', (_, end, movedEnd) =>
  expect(withStart({ ...form, end }, '2026-05-03T09:00').end).toBe(movedEnd),
);

test('withFirstDay clears the last day if it is before the first', () => {
  const days = { ...form, isAllDay: true, firstDay: '2026-05-01', lastDay: '2026-05-03' };
  expect(['2026-05-03', '2026-05-04'].map((day) => withFirstDay(days, day).lastDay)).toEqual(['2026-05-03', '']);
});

test('planEvent returns the start time and its time zone', () => {
  const startSecs = new Date(2026, 4, 1, 15).getTime() / 1000;
  expect(plan({ tags: '#weekly, standup  #fun', location: ' ' })).toEqual({
    identifier: 'id',
    kind: 31923,
    title: 'Call',
    description: '',
    start: String(startSecs),
    end: String(startSecs + 3_600),
    startTzid: 'Europe/Madrid',
    hashtags: ['weekly', 'standup', 'fun'],
  });
});

test.each([
  ['one day', '', undefined],
  ['three days', '2026-05-03', '2026-05-04'],
])('an all-day event with %s can be edited with the values that were entered', (_, lastDay, end) => {
  const days = { isAllDay: true, firstDay: '2026-05-01', lastDay };
  const input = plan(days) as CalendarEventInput;
  expect([input.start, input.end, input.startTzid]).toEqual(['2026-05-01', end, undefined]);
  const event = { id: 'e', pubkey: 'p', created_at: 1, content: '', kind: input.kind, tags: calendarEventTags(input) };
  expect(formOf(parseCalendarEvent(event)!)).toMatchObject(days);
});

test.each([
  [{ end: '2026-05-01T14:59' }, 'ends-early'],
  [{ isAllDay: true, firstDay: '2026-05-02', lastDay: '2026-05-01' }, 'ends-early'],
  [{ start: 'soon' }, 'no-start'],
])('planEvent with %j returns %s', (changes, problem) => expect(plan(changes)).toBe(problem));
