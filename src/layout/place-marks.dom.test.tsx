import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { CommunityUnreadContext } from '#src/community/view/read-marks/unread-context.ts';
import { NotificationsMark } from './place-marks.tsx';

test.each([
  [true, 'Unread messages'],
  [false, ''],
])('the bell is marked for an unread message that mentions the reader: %s', async (mention, text) => {
  const place = document.createElement('div');
  const root = createRoot(place);
  const byChannel = new Map([['a1'.repeat(32) as ChannelId, { latest: 1, mention }]]);
  await act(async () =>
    root.render(
      <CommunityUnreadContext value={{ byChannel, markRead: () => {}, markAllRead: () => {} }}>
        <NotificationsMark className="" />
      </CommunityUnreadContext>,
    ),
  );
  expect(place.textContent).toBe(text);
  await act(async () => root.unmount());
});
