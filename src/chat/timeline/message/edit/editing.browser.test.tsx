import '#src/styles/styles.css';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { NotAllowedHereError } from '#src/core/contracts/errors.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChatMessage } from '../chat-message.tsx';
import { ADA, messageBy, MIRA, renderMessages } from '../message.fixture.tsx';
import { useChatEditing } from './use-chat-editing.ts';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });

const own = messageBy(ADA, 'Bring the cable');
const others = [
  messageBy(ADA, 'Still on its way'),
  messageBy(ADA, 'A poll', { kind: 1068 }),
  messageBy(MIRA, 'I will'),
];

interface ChatProps {
  /** Another channel is open. */
  readonly isAway?: boolean;
  readonly message?: TimelineMessage;
  readonly edit: (message: TimelineMessage, text: string) => Promise<void>;
}

/** A chat with a button that does what the arrow key does in the composer. */
function Chat({ isAway = false, message = own, edit }: ChatProps) {
  const messages = [message, ...others];
  const editing = useChatEditing({ edit, messages, self: ADA, isPending: (id) => id === others[0]?.id });
  return (
    <>
      {(isAway ? [] : messages).map((event) => (
        <ChatMessage
          key={event.id}
          event={event}
          isEditing={editing.editingId === event.id}
          editText={editing.editText}
          onEditSubmit={(edited, text) => void editing.handleEditSubmit(edited, text)}
          onEditCancel={editing.cancelEditing}
        />
      ))}
      <button type="button" onClick={() => editing.editLast()}>
        Edit last
      </button>
    </>
  );
}

async function openEditor(edit: ChatProps['edit'] = async () => {}, sendOnEnter = {}) {
  const { screen, update } = await renderMessages(<Chat edit={edit} />, { config: { sendOnEnter } });
  const open = () => screen.getByRole('button', { name: 'Edit last' }).click();
  await open();
  const editor = screen.getByRole('textbox', { name: 'Edit message' });
  await expect.element(editor).toHaveFocus();
  return { screen, update, editor, open };
}

beforeEach(async () => {
  await runExitResets();
  await page.viewport(900, 700);
});

test.each([
  ['Enter saves', {}, ' tonight{Enter}', ['Bring the cable tonight']],
  ['Escape discards the change', {}, ' tonight{Escape}', []],
  ['added spaces alone are not saved', {}, '  {Enter}', []],
  ['an empty text is not saved', {}, '{Control>}a{/Control}{Backspace}{Enter}', []],
  [
    'Enter breaks the line and Ctrl+Enter saves if sendOnEnter is off',
    { desktop: false },
    '{Enter}tonight{Control>}{Enter}{/Control}',
    ['Bring the cable\ntonight'],
  ],
] satisfies [string, object, string, string[]][])(
  'editing the last editable message: %s',
  async (_, sendOnEnter, keys, texts) => {
    const edit = vi.fn<ChatProps['edit']>(async () => {});
    const { editor } = await openEditor(edit, sendOnEnter);
    await userEvent.keyboard(keys);
    await expect.element(editor).not.toBeInTheDocument();
    expect(edit.mock.calls).toEqual(texts.map((text) => [own, text]));
  },
);

test.each([
  [new Error('no relay'), 'Could not publish the edit.'],
  [new NotAllowedHereError('You are timed out.'), 'You are timed out.'],
])('a failed edit keeps the typed text in the editor: %s', async (reason, description) => {
  const edit = vi.fn<ChatProps['edit']>().mockRejectedValueOnce(reason).mockResolvedValue(undefined);
  const { editor, open } = await openEditor(edit);
  await userEvent.keyboard(' tonight{Enter}');
  await vi.waitFor(() =>
    expect(toast).toHaveBeenCalledWith(expect.objectContaining({ title: 'Edit failed', description })),
  );
  await expect.element(editor).toHaveValue('Bring the cable tonight');
  await userEvent.keyboard('{Enter}');
  await expect.element(editor).not.toBeInTheDocument();
  expect(edit).toHaveBeenCalledTimes(2);
  await open();
  await expect.element(editor).toHaveValue('Bring the cable');
});

test('an edit from another device replaces the text in the editor', async () => {
  const edit = async () => {};
  const { editor, update } = await openEditor(edit);
  await userEvent.keyboard(' tonight');
  update(<Chat edit={edit} message={{ ...own, content: 'Bring both cables' }} />);
  await expect.element(editor).toHaveValue('Bring both cables');
});

test('an unfinished edit is restored after a visit to another channel', async () => {
  const edit = async () => {};
  const { editor, open, update } = await openEditor(edit);
  await userEvent.keyboard(' tonight');
  // The editing state belongs to the conversation's column, so it survives a visit to another channel.
  update(<Chat edit={edit} isAway />);
  await expect.element(editor).not.toBeInTheDocument();
  update(<Chat edit={edit} />);
  await expect.element(editor).toHaveValue('Bring the cable tonight');
  await userEvent.keyboard('{Escape}');
  await open();
  await expect.element(editor).toHaveValue('Bring the cable');
});

test.each(['Enter', 'Escape'])('%s during an input method’s composition leaves the editor open', async (key) => {
  const { editor } = await openEditor();
  await cdp().send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 });
  const windowsVirtualKeyCode = { Enter: 13, Escape: 27 }[key];
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode });
  await cdp().send('Input.insertText', { text: '日本' });
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode: 229 });
  await expect.element(editor).toHaveValue('Bring the cable日本');
});
