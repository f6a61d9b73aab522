import { act, type ReactNode } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { ReadMarkerContext } from '#src/accounts/read-marks/read-state-context.ts';
import { useUnreadDividerId } from './use-unread-divider-id.ts';

/** Renders one element after another in the same container and returns the text that each shows. */
function stage(): (element: ReactNode) => string {
  const place = document.createElement('div');
  const root = createRoot(place);
  return (element) => {
    act(() => root.render(element));
    return place.textContent;
  };
}

const rows = [10, 20].map((createdAt) => ({ id: `m${createdAt}`, createdAt, author: 'ann' }));
const Room = ({ name }: { readonly name: string }) => useUnreadDividerId(name, rows, 'me') ?? 'none';

test('the unread divider stays in place during a visit, and each room has its own', () => {
  const draw = stage();
  const visit = (name: string, readState: Record<string, number>) => {
    const lastReadNow = (key: string) => readState[key] ?? 0;
    return draw(
      <ReadMarkerContext value={{ lastReadNow, markRead: () => {} }}>
        <Room name={name} />
      </ReadMarkerContext>,
    );
  };
  expect(visit('a', { a: 10 })).toBe('m20');
  expect(visit('a', { a: 20 })).toBe('m20');
  expect(visit('never read', { a: 20 })).toBe('none');
  expect(visit('a', { a: 20 })).toBe('none');
});

test('the unread divider moves up to messages that load late, but ignores new ones', () => {
  vi.useFakeTimers({ now: 100_000 });
  const draw = stage();
  const marker = { lastReadNow: () => 10, markRead: () => {} };
  const Channel = ({ dates }: { readonly dates: readonly number[] }) => {
    const written = dates.map((createdAt) => ({ id: `m${createdAt}`, createdAt, author: 'ann' }));
    return useUnreadDividerId('a', written, 'me') ?? 'none';
  };
  const show = (...dates: number[]) =>
    draw(
      <ReadMarkerContext value={marker}>
        <Channel dates={dates} />
      </ReadMarkerContext>,
    );
  expect(show(10)).toBe('none');
  expect(show(10, 101)).toBe('none');
  expect(show(10, 90, 101)).toBe('m90');
  expect(show(10, 80, 90, 101)).toBe('m80');
  expect(show(10, 80, 90, 101, 102)).toBe('m80');
  vi.useRealTimers();
});
