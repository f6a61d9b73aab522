import '#src/styles/styles.css';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { StatusDialogContext } from '#src/shell/ui/people/status-dialog-context.ts';
import { ADA, MIRA, renderMessages } from '../../message/message.fixture.tsx';
import { MemberList } from './member-list.tsx';

test('a key opens the menu beside its button: for a status of one’s own, and for messages to others', async () => {
  const onMessage = vi.fn<(pubkey: Pubkey) => void>();
  const { screen } = await renderMessages(
    <StatusDialogContext value={({ open }) => open && <p>How are you?</p>}>
      <MemberList admins={new Map()} members={[ADA, MIRA]} currentUserPubkey={ADA} onMessage={onMessage} />
    </StatusDialogContext>,
  );
  const openMenu = async (name: string) => {
    const button = screen.getByRole('button', { name: `Manage ${name}` });
    await expect.element(button).toBeInTheDocument();
    const element = button.element() as HTMLElement;
    element.focus();
    await userEvent.keyboard('{Enter}');
    await expect.element(screen.getByRole('menuitem', { name: 'Mention' })).toBeVisible();
    const { bottom } = element.getBoundingClientRect();
    expect(Math.abs(screen.getByRole('menu').element().getBoundingClientRect().top - bottom)).toBeLessThan(20);
  };
  await openMenu('Mira');
  expect(screen.getByRole('menuitem', { name: 'Set status' }).query()).toBeNull();
  await screen.getByRole('menuitem', { name: 'Message' }).click();
  expect(onMessage).toHaveBeenCalledWith(MIRA);
  await openMenu('Ada');
  expect(screen.getByRole('menuitem', { name: 'Message' }).query()).toBeNull();
  await screen.getByRole('menuitem', { name: 'Set status' }).click();
  await expect.element(screen.getByText('How are you?')).toBeVisible();
});
