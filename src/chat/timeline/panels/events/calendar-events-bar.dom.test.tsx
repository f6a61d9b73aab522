import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import type { CalendarEntry, ChannelCalendar } from '../../fold/types.ts';
import { CalendarEventsBar } from './calendar-events-bar.tsx';

const HOUR_SECS = 3_600;

test('an event that ends while the bar is open moves below upcoming ones', () => {
  vi.useFakeTimers();
  const eventOf = (title: string, startSecs: number): CalendarEntry => ({
    identifier: title,
    kind: 31923,
    title,
    description: '',
    start: String(startSecs),
    end: String(startSecs + HOUR_SECS),
    hashtags: [],
    references: [],
    participants: [],
    event: { id: title, pubkey: 'ada', kind: 31923, created_at: 1, tags: [], content: '' },
  });
  const events = [eventOf('Breakfast', nowSeconds()), eventOf('Lunch', nowSeconds() + 2 * HOUR_SECS)];
  const calendar = { events, canModerate: false } as unknown as ChannelCalendar;
  const place = document.createElement('div');
  const root = createRoot(place);
  const nothing = () => {};
  act(() =>
    root.render(
      <CalendarEventsBar
        open
        calendar={calendar}
        viewer={undefined}
        onClose={nothing}
        onCreate={nothing}
        onEdit={nothing}
        onDelete={nothing}
      />,
    ),
  );
  const first = () => place.querySelector('li')?.textContent;
  expect(first()).toContain('Breakfast');
  vi.setSystemTime(Date.now() + HOUR_SECS * 1000);
  act(() => void vi.advanceTimersByTime(60_000));
  expect(first()).toContain('Lunch');
  act(() => root.unmount());
  vi.useRealTimers();
});
