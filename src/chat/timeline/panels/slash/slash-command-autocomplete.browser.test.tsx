import '#src/styles/styles.css';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { runExitResets } from '#src/core/exit-resets.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { ChatComposer, type ChatComposerProps } from '#src/chat/composer/chat-composer.tsx';
import { announceCommandClick } from '../../message/command-clicks.ts';
import { JONAH, MIRA, renderMessages } from '../../message/message.fixture.tsx';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });

let chats = 0;
async function openComposer(props: Partial<ChatComposerProps> = {}) {
  const send = vi.fn<ChatComposerProps['sendOverride']>().mockResolvedValue(undefined);
  const { screen } = await renderMessages(
    <div className="pt-80">
      <ChatComposer groupId={`chat${++chats}`} sendOverride={send} mentionPubkeys={[MIRA, JONAH]} {...props} />
    </div>,
  );
  const box = screen.getByRole('textbox');
  await box.click();
  await expect.poll(() => document.querySelector('[data-painted]')).not.toBeNull();
  return { box, screen, sent: () => send.mock.calls.map(([content]) => content), send };
}
const commands = () =>
  page
    .getByRole('option')
    .elements()
    .map((row) => row.querySelector('.font-semibold')?.textContent);

beforeEach(async () => {
  await page.viewport(900, 700);
  await runExitResets();
});

test('typing “/” lists the commands of the chat, and Enter completes the chosen one', async () => {
  const { box, sent } = await openComposer();
  await userEvent.keyboard('/');
  await expect.poll(commands).toEqual(['/me <action>', '/shrug', '/tableflip', '/unflip', '/mention', '/slap <name>']);
  await userEvent.keyboard('m{Enter}');
  await expect.element(box).toHaveValue('/me ');
  expect(commands()).toEqual([]);
  await userEvent.keyboard('waves{Enter}');
  expect(sent()).toEqual(['\u200b/me waves']);
  await expect.element(box).toHaveValue('');

  await userEvent.keyboard('/sl{Enter}');
  await expect.element(box).toHaveValue('/slap @');
  await expect.element(page.getByRole('listbox', { name: 'People and roles' })).toBeVisible();
});

test('a command that the chat does not support is sent as an ordinary message', async () => {
  const { sent } = await openComposer();
  await userEvent.keyboard('/remove Bob{Enter}');
  expect(sent()).toEqual(['/remove Bob']);
});

test('a failed command leaves its text in the composer, and a toast shows the reason', async () => {
  const onSlashAction = vi
    .fn<NonNullable<ChatComposerProps['onSlashAction']>>()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue(undefined);
  const { box, send, sent } = await openComposer({ onSlashAction, canModerate: true });
  const said = (description: string) =>
    vi.waitFor(() => expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ description })));
  await userEvent.keyboard('/kick nobody{Enter}');
  await said("Couldn't find that user. Mention them with @ or paste their profile ID.");
  await expect.element(box).toHaveValue('/kick nobody');

  await userEvent.clear(box);
  await userEvent.keyboard('/thread {Enter}');
  await said('The action could not be completed.');
  await expect.element(box).toHaveValue('/thread ');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue('');
  expect(onSlashAction).toHaveBeenLastCalledWith({ kind: 'openThread' });
  expect(sent()).toEqual([]);

  send.mockRejectedValueOnce(new Error('blocked: no'));
  await userEvent.keyboard('/me waves{Enter}');
  await said('no');
  await expect.element(box).toHaveValue('/me waves');
});

test('clicking a command in the timeline puts it into the composer', async () => {
  const { box } = await openComposer();
  await userEvent.keyboard('half a thought');
  expect(announceCommandClick('weather')).toBe(true);
  await expect.element(box).toHaveValue('/weather');
  await userEvent.keyboard(' tomorrow');
  await expect.element(box).toHaveValue('/weather tomorrow');
});
