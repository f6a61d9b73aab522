import '#src/styles/styles.css';
import { expect, test } from 'vitest';
import { userEvent } from 'vitest/browser';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { NewMessagePanel } from './new-message-panel.tsx';

test('a group can’t be started while the search field still holds a name', async () => {
  const started: (readonly string[])[] = [];
  const { screen } = await renderMessages(
    <MemoryRouter>
      <NewMessagePanel onSelectRecipients={(people) => started.push(people)} onCancel={() => {}} />
    </MemoryRouter>,
  );
  await screen.getByRole('button', { name: /^New group/ }).click();
  const field = screen.getByRole('searchbox');
  await field.fill(safeNpubEncode(MIRA)!);
  await userEvent.keyboard('{Enter}');
  await field.fill('Jonah');
  await userEvent.keyboard('{Enter}');
  const start = screen.getByRole('button', { name: 'Start' });
  await expect.element(start).toBeDisabled();
  expect(started).toEqual([]);
  await field.fill('');
  await start.click();
  expect(started).toEqual([[MIRA]]);
});
