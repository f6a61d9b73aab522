import '#src/styles/styles.css';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { runBackHandlers } from '#src/shell/gestures/back-stack.ts';
import { buildRoutePath, type TavrineRoute } from '#src/shell/routes/route-path.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import type { TimelineMessage, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { tombstoneRoot } from '../../list/threads/tombstone.ts';
import { ADA, JONAH, messageBy, MIRA, MORNING, renderMessages } from '../../message/message.fixture.tsx';
import { ThreadPanelColumn } from './thread-panel-column.tsx';
import { ThreadPanel, type ThreadPanelProps } from './thread-panel.tsx';
import { useThreadPanel } from './use-thread-panel.ts';

const room: TavrineRoute = { kind: 'tavrine', communityId: 'c0', channelId: 'e1' };
const root = messageBy(MIRA, 'Who has the antenna?');
const place = (route: Partial<TavrineRoute>) => buildRoutePath({ ...room, ...route });
const inThread = place({ threadRoot: root.id });

const reply = (author: typeof ADA, content: string, minute: number, parent = root) =>
  messageBy(author, content, { kind: 1111, created_at: MORNING + minute * 60, tags: [['e', parent.id]] });

interface ChatProps extends Partial<ThreadPanelProps> {
  readonly messages?: readonly TimelineMessage[];
  readonly replies?: readonly TimelineMessage[];
  readonly chat?: Partial<TimelineTransport>;
}

/** A conversation with its thread beside it. */
function Chat({ messages = [root], replies = [], chat, ...panel }: ChatProps) {
  const thread = useThreadPanel({ room, messages });
  const transport: TimelineTransport = {
    messages,
    isLoading: false,
    canWrite: true,
    canModerate: false,
    isRumor: true,
    threadRepliesFor: () => replies,
    sendThreadReply: async () => {},
    ...chat,
  };
  return (
    <div className="relative flex h-dvh overflow-hidden">
      <main className={`min-w-0 flex-1 ${thread.chatColumnClass}`}>
        <button type="button" onClick={() => thread.openThread(root)}>
          Open
        </button>
      </main>
      <ThreadPanelColumn open={!!thread.threadRoot} expanded={thread.expanded}>
        {thread.lastThreadRoot && (
          <ThreadPanel
            root={thread.lastThreadRoot}
            transport={transport}
            place={{ groupId: 'e1' }}
            canWrite
            open={!!thread.threadRoot}
            onClose={thread.closeThread}
            onExpandChange={thread.setExpanded}
            {...panel}
          />
        )}
      </ThreadPanelColumn>
    </div>
  );
}

async function openChat(props: ChatProps = {}, path = inThread) {
  const draw = (next: ChatProps) => <Chat {...next} />;
  // The router keeps its location while the chat inside is rendered again.
  const { screen, update } = await renderMessages(<MemoryRouter initialEntries={[path]}>{draw(props)}</MemoryRouter>);
  return {
    screen,
    panel: screen.getByRole('region', { name: 'Thread' }),
    update: (next: ChatProps) => update(<MemoryRouter initialEntries={[path]}>{draw(next)}</MemoryRouter>),
  };
}

beforeEach(() => page.viewport(1300, 500));

test('the URL opens a thread once its root has loaded; Back or the close button closes it', async () => {
  const { screen, panel, update } = await openChat({ messages: [] });
  await expect.element(screen.getByRole('button', { name: 'Open' })).toBeVisible();
  expect(panel.query()).toBeNull();
  update({});
  await expect.element(panel).toBeVisible();

  // Clicks within the page: a click by the test driver can take longer than the panel takes to disappear.
  (screen.getByRole('button', { name: 'Close thread' }).element() as HTMLElement).click();
  expect(panel.query()).not.toBeNull(); // it slides out with its content
  await expect.element(panel).not.toBeInTheDocument();
  await screen.getByRole('button', { name: 'Open' }).click();
  await expect.element(panel).toBeVisible();
  expect(runBackHandlers()).toBe(true);
  await expect.element(panel).not.toBeInTheDocument();
});

test('Escape closes the thread only if its text box is empty', async () => {
  const { screen, panel } = await openChat();
  const box = screen.getByRole('textbox', { name: 'Reply in thread…' });
  await box.click();
  await userEvent.keyboard('a{Escape}');
  await expect.element(box).toHaveValue('a');
  await userEvent.keyboard('{Backspace}{Escape}');
  await expect.element(panel).not.toBeInTheDocument();
});

test('ArrowUp in the empty text box edits the user’s last reply, but never the root', async () => {
  const editMessage = vi.fn<NonNullable<TimelineTransport['editMessage']>>(async () => {});
  const began = messageBy(ADA, 'Who has the antenna?');
  const own = reply(ADA, 'It is on the roof', 1, began);
  const replies = [own, reply(JONAH, 'Thank you', 2, began)];
  const path = place({ threadRoot: began.id });
  const { screen } = await openChat({ messages: [began], replies, chat: { editMessage } }, path);
  await screen.getByRole('textbox', { name: 'Reply in thread…' }).click();
  await userEvent.keyboard('{ArrowUp}');
  await expect.element(screen.getByRole('textbox', { name: 'Edit message' })).toHaveValue('It is on the roof');
  await userEvent.keyboard(' again{Enter}');
  await expect.poll(() => editMessage.mock.calls).toEqual([[own, 'It is on the roof again']]);
});

test('an expanded thread covers the conversation, and can be collapsed again', async () => {
  const { screen, panel } = await openChat();
  const width = () => Math.round(panel.element().getBoundingClientRect().width);
  await expect.poll(width).toBe(367);
  await screen.getByRole('button', { name: 'Expand thread' }).click();
  await expect.poll(width).toBe(1300);
  await screen.getByRole('button', { name: 'Collapse thread' }).click();
  await expect.poll(width).toBe(367);
  await page.viewport(800, 500);
  await expect.poll(width).toBe(800);
});

test('a reply goes to the root, or to the reply that it answers', async () => {
  const sendThreadReply = vi.fn<NonNullable<TimelineTransport['sendThreadReply']>>().mockResolvedValue(undefined);
  const first = reply(JONAH, 'On the roof', 1);
  const second = reply(MIRA, 'Bring it down', 2, first);
  const { screen } = await openChat({ replies: [first, second], chat: { sendThreadReply }, nestedReplies: true });
  const box = screen.getByRole('textbox', { name: 'Reply in thread…' });
  await box.click();
  await userEvent.keyboard('Thank you{Enter}');
  expect(sendThreadReply).toHaveBeenLastCalledWith(root, 'Thank you', expect.anything());
  await expect.element(screen.getByRole('button', { name: /^Jonah On the roof$/ })).toBeVisible();

  const answer = async () => {
    await screen.getByText('Bring it down').hover();
    await screen.getByRole('button', { name: 'Reply', exact: true }).click();
  };
  await answer();
  sendThreadReply.mockRejectedValueOnce(new Error('blocked: slow down'));
  await userEvent.keyboard('On my way{Enter}');
  await expect.element(box).toHaveValue('On my way');
  await userEvent.keyboard('{Enter}');
  expect(sendThreadReply.mock.calls.slice(-2)).toEqual([
    [second, 'On my way', expect.anything()],
    [second, 'On my way', expect.anything()],
  ]);
});

test('a user who cannot reply sees no composer, and the draft is kept', async () => {
  const { screen, update, panel } = await openChat();
  const box = screen.getByRole('textbox');
  await box.click();
  await userEvent.keyboard('Half a thought');
  update({ chat: { sendThreadReply: undefined } });
  await expect.element(box).not.toBeInTheDocument();
  await expect.element(panel).toBeVisible();
  update({ canWrite: false });
  await expect.element(screen.getByText('Join this channel to reply.')).toBeVisible();
  update({});
  await expect.element(box).toHaveValue('Half a thought');
});

test('canSend and readOnlyNotice of the conversation also apply to its threads', async () => {
  const sendThreadReply = vi.fn<NonNullable<TimelineTransport['sendThreadReply']>>().mockResolvedValue(undefined);
  const paused = { groupId: 'paused', canSend: () => 'On hold.' };
  const { screen, update } = await openChat({ chat: { sendThreadReply }, place: paused });
  const box = screen.getByRole('textbox');
  await box.click();
  await userEvent.keyboard('Is it there?{Enter}');
  await expect.element(box).toHaveValue('Is it there?');
  expect(sendThreadReply).not.toHaveBeenCalled();
  update({ canWrite: false, readOnlyNotice: <p>Back on Monday.</p> });
  await expect.element(screen.getByText('Back on Monday.')).toBeVisible();
  expect(screen.getByText('Join this channel to reply.').query()).toBeNull();
});

const many = Array.from({ length: 30 }, (_, index) => reply(index % 2 ? MIRA : JONAH, `Reply ${index}`, index));
const late = reply(JONAH, 'The latest', 99);

async function openFarUp(onReadMessages?: ThreadPanelProps['onReadMessages']) {
  const chat = await openChat({ replies: many, onReadMessages });
  await expect.element(chat.screen.getByText('Reply 29')).toBeInViewport();
  const area = chat.panel.element();
  area.scrollTop = 200;
  const jump = chat.screen.getByRole('button', { name: 'Jump to latest' });
  await expect.element(jump).toBeVisible();
  return { ...chat, area, jump, latest: chat.screen.getByText('The latest') };
}

test('a new reply scrolls the thread to the end', async () => {
  const { update, latest, jump } = await openFarUp();
  update({ replies: [...many, late] });
  await expect.element(latest).toBeInViewport();
  await expect.element(jump).not.toBeInTheDocument();
});

test('with onReadMessages, a new reply does not scroll the thread', async () => {
  const onReadMessages = vi.fn<(messages: readonly TimelineMessage[]) => void>();
  const seen = () => onReadMessages.mock.lastCall?.[0].map(({ content }) => content);
  const { update, latest, jump, area } = await openFarUp(onReadMessages);
  await expect.poll(seen).toContain('Reply 3');
  update({ replies: [...many, late], onReadMessages });
  await expect.element(latest).toBeInTheDocument();
  expect(area.scrollTop).toBe(200);
  await jump.click();
  await expect.poll(seen).toContain('The latest');
  await expect.element(jump).not.toBeInTheDocument();
  expect(document.activeElement?.textContent).toContain('The latest');
});

test('a link to a reply scrolls to it, even if the root could not be loaded', async () => {
  const lost = tombstoneRoot(root.id);
  const path = place({ threadRoot: root.id, messageId: many[2]?.id });
  const { screen } = await openChat({ messages: [lost], replies: many }, path);
  await expect.element(screen.getByText('Reply 2', { exact: true })).toBeInViewport();
  await expect.element(screen.getByText(/^Original message not loaded/)).toBeInTheDocument();
  await expect.element(screen.getByText('30 replies')).toBeInTheDocument();
});

test('a link to a collapsed reply expands it, and expanding keeps the notice in view', async () => {
  const doubtfulIds = new Set([many[2]!.id, many[29]!.id]);
  const path = place({ threadRoot: root.id, messageId: many[2]?.id });
  const { panel, screen } = await openChat({ replies: many, chat: { doubtfulIds } }, path);
  await expect.element(screen.getByText('Reply 2', { exact: true })).toBeInViewport();
  const notice = screen.getByRole('button', { name: 'Hide these messages' });
  panel.element().scrollTop = 0;
  await notice.click();
  await screen.getByRole('button', { name: /^2 messages written under old keys/ }).click();
  await expect.element(screen.getByText('Reply 29', { exact: true })).toBeInTheDocument();
  await expect.element(notice).toBeInViewport();
});
