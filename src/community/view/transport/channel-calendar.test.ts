import { expect, onTestFinished, test } from 'vitest';
import { calendarEventTags } from '#src/chat/timeline/fold/events/calendar-event-tags.ts';
import type { CalendarEventInput, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import * as writes from '#src/community/sync/send/channel-writes.ts';
import { channelCalendarOf } from './channel-calendar.ts';
import { sendRsvp } from './send-rsvp.ts';

const party: CalendarEventInput = { identifier: 'party', kind: 31923, title: 'Party', start: '1700000000' };
const edition = (id: string, created_at: number, title: string): TimelineMessage => ({
  id,
  created_at,
  pubkey: 'ann',
  kind: 31923,
  content: '',
  tags: calendarEventTags({ ...party, title }),
});

function openCalendar() {
  const sent: (readonly [number | undefined, string | undefined])[] = [];
  const calendar = channelCalendarOf({
    events: [edition('new', 2, 'Big party'), edition('old', 1, 'Party')],
    rsvps: new Map([
      ['old', [{ pubkey: 'bob', status: 'accepted', ms: 1 }]],
      ['new', [{ pubkey: 'cleo', status: 'accepted', ms: 2 }]],
    ]),
    viewer: 'bob',
    canModerate: true,
    canWrite: true,
    send: async (write) => {
      const input = write(writes);
      sent.push([input?.kind, input?.target]);
    },
    deleteMessage: async (id) => void sent.push([5, id]),
  });
  return { calendar, event: calendar.events[0]!, sent };
}

test('sendRsvp shows the reason if the RSVP is refused', async () => {
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  const { event } = openCalendar();
  await sendRsvp(() => Promise.reject(new Error("You're timed out here")), event, 'accepted');
  expect(toasts).toMatchObject([{ title: 'RSVP failed', description: "You're timed out here" }]);
});

test('RSVPs are kept when the event is edited', () => {
  const { calendar, event } = openCalendar();
  expect(calendar.events.map(({ title }) => title)).toEqual(['Big party']);
  expect(calendar.rsvpsFor(event)).toMatchObject({ accepted: ['cleo', 'bob'], mine: 'accepted' });
});

test('a deleted event is removed with all its editions', async () => {
  const { calendar, event, sent } = openCalendar();
  await calendar.remove(event);
  expect(sent).toEqual([
    [5, 'old'],
    [5, 'new'],
  ]);
});

test('an event changed to an all-day event replaces its earlier editions', async () => {
  const { calendar, event, sent } = openCalendar();
  await calendar.save({ ...party, kind: 31922, start: '2026-05-01' }, event);
  expect(sent.map(([kind]) => kind)).toEqual([31922, 5, 5]);
});
