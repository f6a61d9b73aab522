import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { ADA, MORNING, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { timerEntryOf } from './timer-entry.tsx';

test('timerEntryOf renders the new lifetime, and returns the same draw function for the same notice', async () => {
  const notice = { rumorId: 'n', author: ADA, createdAt: MORNING, tags: [['timer', `${30 * 86_400}`]] };
  const { draw } = timerEntryOf(notice as unknown as ChatRow);
  expect(timerEntryOf(notice as unknown as ChatRow).draw).toBe(draw);
  await renderMessages(draw());
  await expect.element(page.getByRole('status')).toHaveTextContent('You set disappearing messages to 30 days.');
});
