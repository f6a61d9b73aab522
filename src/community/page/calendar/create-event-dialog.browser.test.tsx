import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { CreateEventDialog } from './create-event-dialog.tsx';

test('Escape closes only the time picker, and keeps the chosen time', async () => {
  const onOpenChange = vi.fn<(open: boolean) => void>();
  const { screen } = await renderMessages(
    <CreateEventDialog calendar={{ save: async () => {} }} open onOpenChange={onOpenChange} />,
  );
  const when = screen.getByRole('button', { name: 'When' });
  await when.click();
  await screen.getByRole('option', { name: '6:30 PM' }).click();
  await screen.getByRole('heading', { name: 'Time' }).click();
  await userEvent.keyboard('{Escape}');
  await expect.element(when).toHaveTextContent('at 6:30 PM');
  expect(onOpenChange).not.toHaveBeenCalled();
});
