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

test('an answer that is refused says why', async () => {
  const toasts: Toast[] = [];
  onTestFinished(presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} }));
  const { event } = openCalendar();
  await sendRsvp(() => Promise.reject(new Error("You're timed out here")), event, 'accepted');
  expect(toasts).toMatchObject([{ title: 'RSVP failed', description: "You're timed out here" }]);
});

test('who has answered an event still comes when it is changed', () => {
  const { calendar, event } = openCalendar();
  expect(calendar.events.map(({ title }) => title)).toEqual(['Big party']);
  expect(calendar.rsvpsFor(event)).toMatchObject({ accepted: ['cleo', 'bob'], mine: 'accepted' });
});

test('an event that is deleted leaves none of its editions behind', async () => {
  const { calendar, event, sent } = openCalendar();
  await calendar.remove(event);
  expect(sent).toEqual([
    [5, 'old'],
    [5, 'new'],
  ]);
});

test('an event that becomes one of whole days is not there twice', async () => {
  const { calendar, event, sent } = openCalendar();
  await calendar.save({ ...party, kind: 31922, start: '2026-05-01' }, event);
  expect(sent.map(([kind]) => kind)).toEqual([31922, 5, 5]);
});
