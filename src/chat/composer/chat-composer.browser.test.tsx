import '#src/styles/fonts.ts';
import '#src/styles/styles.css';
import { neventEncode } from 'nostr-tools/nip19';
import { beforeEach, expect, test, vi } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { tap } from '#src/shell/gestures/touch.fixture.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  ADA,
  JONAH,
  messageBy,
  MIRA,
  renderMessages,
  type StageOptions,
} from '../timeline/message/message.fixture.tsx';
import { useBotFlags } from './bots/use-bot-flags.ts';
import { ChatComposer, type ChatComposerProps } from './chat-composer.tsx';
import { composerKeyOf, readComposerDraft, saveComposerDraft } from './draft/composer-drafts.ts';
import { recordVoice } from './voice/record-voice.ts';

vi.mock(import('#src/shell/ui/toasts/toast.ts'), { spy: true });
vi.mock(import('./bots/use-bot-flags.ts'), { spy: true });
vi.mock(import('./voice/record-voice.ts'), { spy: true });
vi.mock(import('./games/game-library.ts'), async (load) => ({
  ...(await load()),
  GAME_LIBRARY: [{ id: 'list', name: 'Shared list', url: 'https://games.example/list.xdc', icon: undefined }],
}));

const box = page.getByRole('textbox', { name: 'Message this channel…' });
const send = vi.fn<ChatComposerProps['sendOverride']>();
const sent = () => send.mock.calls.map(([content]) => content);

const CREW = [{ id: '01', name: 'Crew' }];

let chat = 0;
beforeEach(async () => {
  await page.viewport(900, 700);
  send.mockReset().mockResolvedValue(undefined);
  chat++;
});

/** The writing tools load a moment later. */
const writingTools = () => expect.poll(() => document.querySelector('[data-painted]')).not.toBeNull();

const composer = (props: Partial<ChatComposerProps> = {}) => (
  <div className="pt-100">
    <ChatComposer groupId={`chat ${chat}`} sendOverride={send} {...props} />
  </div>
);
async function open(props?: Partial<ChatComposerProps>, options?: StageOptions) {
  const stage = await renderMessages(composer(props), options);
  await box.click();
  await writingTools();
  return stage;
}

test('a draft survives leaving the chat and reloading the page, and only its author sees it', async () => {
  const { screen, update } = await open();
  await userEvent.keyboard('half a thought');
  update(composer({ draftScope: 'thread:1' }));
  await expect.element(box).toHaveValue('');
  update(composer());
  await expect.element(box).toHaveValue('half a thought');
  await screen.unmount();

  const seenBy = async (user: Pubkey) => {
    await runExitResets(); // simulates a new page
    const visit = await open({}, { user });
    await userEvent.keyboard('!');
    await expect.element(box).toHaveValue(expect.stringMatching(/!$/));
    const text = (box.element() as HTMLTextAreaElement).value;
    await userEvent.keyboard('{Backspace}');
    await visit.screen.unmount();
    return text;
  };
  expect(await seenBy(MIRA)).toBe('!');
  expect(await seenBy(ADA)).toBe('half a thought!');
});

test('a pasted text over the limit is kept whole, and cannot be sent until it fits', async () => {
  await open();
  await userEvent.keyboard('x');
  document.execCommand('insertText', false, 'y'.repeat(5_000));
  await expect.element(page.getByText('-1', { exact: true })).toBeVisible();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('button', { name: 'Send message' })).toBeDisabled();
  await userEvent.keyboard('{Backspace}{Enter}');
  await expect.poll(sent).toEqual([`x${'y'.repeat(4_999)}`]);
});

test('a rejected message returns to the text box, unless the user has typed a newer text', async () => {
  const refusals: ((reason: Error) => void)[] = [];
  send.mockImplementation(() => new Promise((_, refuse) => refusals.push(refuse)));
  const { update } = await open({ mentionPubkeys: [], mentionRoles: CREW });
  await userEvent.keyboard('@cr{Enter}hi{Enter}');
  await expect.element(box).toHaveValue('');
  refusals[0]?.(new Error('blocked: not now'));
  await expect.element(box).toHaveValue('@Crew hi');
  expect(toast).toHaveBeenLastCalledWith(
    expect.objectContaining({ title: 'Message not sent', description: 'not now' }),
  );
  await userEvent.keyboard('{Enter}');
  expect(send.mock.lastCall).toEqual(send.mock.calls[0]);

  await userEvent.keyboard('something else');
  refusals[1]?.(new DOMException('The operation timed out', 'TimeoutError'));
  await vi.waitFor(() =>
    expect(toast).toHaveBeenLastCalledWith(
      expect.objectContaining({ description: expect.stringContaining("Couldn't reach your signer") }),
    ),
  );
  await expect.element(box).toHaveValue('something else');

  await userEvent.keyboard('{Enter}');
  refusals[2]?.(new Error("You're timed out here"));
  await vi.waitFor(() =>
    expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ description: "You're timed out here" })),
  );
  await expect.element(box).toHaveValue('something else');

  await userEvent.keyboard('{Enter}');
  update(null);
  await vi.waitFor(() => expect(page.getByRole('textbox').elements()).toEqual([]));
  refusals[3]?.(new Error());
  await vi.waitFor(() => expect(toast).toHaveBeenCalledTimes(4));
  update(composer());
  await expect.element(box).toHaveValue('something else');
});

test('a draft stays stored until its message is sent, in case the page closes', async () => {
  const sending = Promise.withResolvers<void>();
  send.mockReturnValue(sending.promise);
  await open();
  const stored = () => readComposerDraft(composerKeyOf(undefined, `chat ${chat}`)).content;
  await userEvent.keyboard('on its way{Enter}');
  await new Promise((done) => setTimeout(done, 500));
  await expect.element(box).toHaveValue('');
  expect(stored()).toBe('on its way');
  sending.resolve();
  await expect.poll(stored).toBe('');
});

test.each([
  ['typed', '/help {Enter}'],
  ['chosen', '/he{Enter}'],
])('a %s bot command does not come back as a draft after it was sent', async (_, keys) => {
  const entries = [{ bot: MIRA, command: { name: 'help', description: '', args: [] } }];
  vi.mocked(useBotFlags).mockReturnValue({ entries, bots: [MIRA], names: new Map(), isLoading: false });
  const { update } = await open({ bots: { pubkeys: [MIRA] } });
  await userEvent.keyboard(keys);
  await expect.poll(sent).toEqual(['/help']);
  expect(send.mock.lastCall?.[1]).toContainEqual(['bot', MIRA]);
  await expect.element(box).toHaveValue('');
  update(null);
  await vi.waitFor(() => expect(page.getByRole('textbox').elements()).toEqual([]));
  update(composer());
  await expect.element(box).toHaveValue('');
});

test('a message that canSend refuses stays in the text box, and a toast shows the reason', async () => {
  await open({ canSend: () => 'Wait 8 seconds.' });
  await userEvent.keyboard('hi{Enter}');
  expect(toast).toHaveBeenLastCalledWith(expect.objectContaining({ description: 'Wait 8 seconds.' }));
  await expect.element(box).toHaveValue('hi');
  expect(sent()).toEqual([]);
});

test.each<[string, StageOptions['config'], string, string[], string]>([
  ['Enter sends, and Shift+Enter breaks the line', {}, 'a{Shift>}{Enter}{/Shift}b{Enter}', ['a\nb'], ''],
  ['Enter breaks the line if sendOnEnter is off', { sendOnEnter: { desktop: false } }, 'a{Enter}b', [], 'a\nb'],
  [
    'Ctrl+Enter sends if sendOnEnter is off',
    { sendOnEnter: { desktop: false } },
    'a{Control>}{Enter}{/Control}',
    ['a'],
    '',
  ],
  ['a message of only spaces is not sent', {}, ' {Enter}', [], ' '],
])('%s', async (_, config, keys, messages, left) => {
  await open({}, { config });
  await userEvent.keyboard(keys);
  expect(sent()).toEqual(messages);
  await expect.element(box).toHaveValue(left);
});

test('the send button leaves the focus in the text box, so that a phone’s keyboard stays open', async () => {
  const { screen } = await open();
  const onBlur = vi.fn<() => void>();
  box.element().addEventListener('blur', onBlur);
  await userEvent.keyboard('hi');
  await screen.getByRole('button', { name: 'Send message' }).click();
  expect([sent(), onBlur.mock.calls]).toEqual([['hi'], []]);
});

test('Enter that ends an input method’s composition does not send the message', async () => {
  await open();
  await cdp().send('Input.imeSetComposition', { text: 'にほん', selectionStart: 3, selectionEnd: 3 });
  const enter = { key: 'Enter', code: 'Enter' };
  // Chromium reports the key while the input method is composing; other browsers afterwards, and only with this key
  // code.
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 13, ...enter });
  await cdp().send('Input.insertText', { text: '日本' });
  await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229, ...enter });
  expect(sent()).toEqual([]);
  await expect.element(box).toHaveValue('日本');
  await userEvent.keyboard('{Enter}');
  expect(sent()).toEqual(['日本']);
});

test('Escape closes one layer at a time: the mention list, the emoji picker, then the reply', async () => {
  const onCancelReply = vi.fn<() => void>();
  const replyTo = messageBy(JONAH, 'Who has the spare antenna?');
  const stage = await open({ replyTo, onCancelReply, mentionPubkeys: [], mentionRoles: CREW });
  onCancelReply.mockClear();
  const emoji = stage.screen.getByRole('button', { name: 'Emoji' });
  await userEvent.keyboard('@cr');
  await expect.element(page.getByRole('option', { name: 'Crew' })).toBeVisible();
  await userEvent.keyboard('{Escape}');
  expect(page.getByRole('option').elements()).toEqual([]);
  await emoji.click();
  await expect.element(emoji).toHaveAttribute('aria-expanded', 'true');
  (box.element() as HTMLElement).focus();
  await userEvent.keyboard('{Escape}');
  await expect.element(emoji).toHaveAttribute('aria-expanded', 'false');
  expect(onCancelReply).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onCancelReply).toHaveBeenCalledOnce();
});

test('a press beside the emoji picker hits what is below it, although closing moves the page', async () => {
  const onVote = vi.fn<() => void>();
  const { screen } = await renderMessages(
    <div className="flex h-screen flex-col justify-end">
      <button type="button" onClick={onVote}>
        Vote
      </button>
      <ChatComposer groupId={`chat ${chat}`} sendOverride={send} />
    </div>,
  );
  const emoji = screen.getByRole('button', { name: 'Emoji' });
  await emoji.click();
  await vi.waitFor(() => expect(document.querySelector('em-emoji-picker')?.clientHeight).toBeGreaterThan(200));
  const pressThenClick = (pressed: Element | null, detail: number) => {
    pressed?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    document.body.dispatchEvent(new MouseEvent('click', { bubbles: true, detail }));
  };
  // A finger has scrolled the conversation before a key clicks something.
  pressThenClick(document.body, 0);
  // If a mouse selects text in the search and is released outside, the click goes to the element around both.
  pressThenClick(document.querySelector('em-emoji-picker'), 1);
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(document.querySelector('.composer-box [aria-expanded=true]')).not.toBeNull();
  await tap(screen.getByText('Vote').element());
  await expect.element(emoji).toHaveAttribute('aria-expanded', 'false');
  expect(onVote).toHaveBeenCalledOnce();
});

test('closing a menu, the game search, a poll or a recording restores the focus', async () => {
  await open({ attachments: { isEncrypted: false, lifetimeSecs: 0 }, sendPoll: async () => {} });
  const more = page.getByRole('button', { name: 'More options' });
  await expect.element(more).toBeVisible();
  more.element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByRole('menu')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await page.getByRole('menuitem', { name: 'Add game' }).click();
  await expect.element(page.getByRole('searchbox', { name: 'Search games' })).toHaveFocus();
  // While it fades out, the menu still takes Escape.
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  await userEvent.keyboard('{Escape}');
  await expect.element(more).toHaveFocus();

  await userEvent.keyboard('{Enter}');
  await page.getByRole('menuitem', { name: 'Poll' }).click();
  const closePoll = page.getByRole('button', { name: 'Close poll' });
  await expect.element(closePoll).toBeVisible();
  closePoll.element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveFocus();

  vi.mocked(recordVoice).mockResolvedValueOnce({ stop: () => {}, recording: new Promise(() => {}) });
  await page.getByRole('button', { name: 'Voice message' }).click();
  const cancel = page.getByRole('group', { name: 'Voice message' }).getByRole('button', { name: 'Cancel' });
  await expect.element(cancel).toBeVisible();
  cancel.element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveFocus();
});

test('an unfinished poll without a question keeps its options while another chat is open', async () => {
  const sendPoll = vi.fn<NonNullable<ChatComposerProps['sendPoll']>>();
  const { update } = await open({ sendPoll });
  await userEvent.keyboard('/poll{Enter}');
  await page.getByRole('textbox', { name: 'Option 1' }).fill('Pizza');
  await page.getByRole('textbox', { name: 'Option 2' }).fill('Pasta');
  update(composer({ sendPoll, draftScope: 'thread:1' }));
  await expect.element(box).toBeVisible();
  update(composer({ sendPoll }));
  await page.getByRole('textbox', { name: 'Ask a question…' }).click();
  await userEvent.keyboard('What shall we eat?{Enter}');
  await expect
    .poll(() => sendPoll.mock.lastCall?.[0])
    .toMatchObject({
      question: 'What shall we eat?',
      options: [{ label: 'Pizza' }, { label: 'Pasta' }],
    });
  expect(sent()).toEqual([]);
  await expect.element(box).toHaveValue('');
  expect(readComposerDraft(composerKeyOf(undefined, `chat ${chat}`)).poll).toBeUndefined();
});

test('publishing a poll leaves attached files to the next message', async () => {
  const url = 'https://gifs.example/cat.gif';
  saveComposerDraft(composerKeyOf(undefined, `chat ${chat}`), { attachments: [[url, [['url', url]]]] });
  await open({ attachments: { isEncrypted: false, lifetimeSecs: 0 }, sendPoll: async () => {} });
  await userEvent.keyboard('/poll{Enter}');
  await page.getByRole('textbox', { name: 'Option 1' }).fill('Cats');
  await page.getByRole('textbox', { name: 'Option 2' }).fill('Dogs');
  await page.getByRole('textbox', { name: 'Ask a question…' }).fill('Which?');
  await userEvent.keyboard('{Enter}');
  await expect.element(box).toHaveValue('');
  await page.getByRole('button', { name: 'Send message' }).click();
  await expect.poll(sent).toEqual([url]);
});

test('ArrowUp edits the last message only if the composer is empty', async () => {
  const onEditLast = vi.fn<() => boolean>(() => true);
  await open({ onEditLast, sendPoll: async () => {} });
  await userEvent.keyboard('/poll{Enter}');
  await expect.element(page.getByRole('textbox', { name: 'Ask a question…' })).toBeVisible();
  await userEvent.keyboard('{ArrowUp}{Escape}');
  await expect.element(box).toBeVisible();
  await userEvent.keyboard('a{ArrowUp}{Delete}{Shift>}{ArrowUp}{/Shift}');
  expect(onEditLast).not.toHaveBeenCalled();
  await userEvent.keyboard('{ArrowUp}');
  expect(onEditLast).toHaveBeenCalledOnce();
});

test('a referenced event has a preview, and is not quoted if the user removes the preview', async () => {
  const quoted = messageBy(MIRA, 'The swirl west of the cape');
  await (await getEventStore()).event(quoted);
  const [known, unknown] = [quoted.id, 'f'.repeat(64)].map((id) => neventEncode({ id })) as [string, string];
  const { screen } = await open();
  await userEvent.fill(box, `${known} ${known} nostr:${unknown} and \`${unknown}\``);
  await expect.element(screen.getByText('The swirl west of the cape')).toBeVisible();
  await expect.element(screen.getByText('Quoted post unavailable')).toBeVisible();
  const remove = screen.getByRole('button', { name: 'Remove quote' });
  expect(remove.elements()).toHaveLength(2);
  await remove.first().click();
  await userEvent.keyboard('{Enter}');
  const tags = send.mock.lastCall?.[1] ?? [];
  expect(tags.filter(([name]) => name === 'q')).toEqual([['q', 'f'.repeat(64), '']]);
});
