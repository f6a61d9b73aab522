import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { ADA, MORNING, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import type { ChatRow } from '#src/community/sync/rows/types.ts';
import { timerEntryOf } from './timer-entry.tsx';

test('a new lifetime is told in the words of communities, by a row that stays the same', async () => {
  const notice = { rumorId: 'n', author: ADA, createdAt: MORNING, tags: [['timer', `${30 * 86_400}`]] };
  const { draw } = timerEntryOf(notice as unknown as ChatRow);
  expect(timerEntryOf(notice as unknown as ChatRow).draw).toBe(draw);
  await renderMessages(draw());
  await expect.element(page.getByRole('status')).toHaveTextContent('You set disappearing messages to 30 days.');
});
