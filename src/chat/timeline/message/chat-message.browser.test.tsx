import '#src/styles/styles.css';
import { run as runAxe } from 'axe-core';
import { Profiler } from 'react';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import type { ReactionIntent } from '#src/chat/timeline/fold/types.ts';
import { useFinger } from '#src/shell/gestures/touch.fixture.ts';
import { ChatMessage } from './chat-message.tsx';
import { ADA, JONAH, messageBy, MIRA, renderMessages } from './message.fixture.tsx';
import { watchTabKey } from './row/tab-key.ts';
import type { ChatMessageProps } from './types.ts';

vi.mock(import('#src/core/blocklist/blocklist.ts'), { spy: true });

type OnReply = NonNullable<ChatMessageProps['onReply']>;
type OnDelete = NonNullable<ChatMessageProps['onDelete']>;

const rowOf = ({ event }: ChatMessageProps) =>
  document.querySelector<HTMLElement>(`[data-event-id="${event.id}"]`) as HTMLElement;

const afterTwoFrames = () =>
  new Promise<void>((resolve) => {
    requestAnimationFrame(() => requestAnimationFrame(() => resolve()));
  });

const draw = (...messages: ChatMessageProps[]) => (
  <section className="py-8">
    {messages.map((props) => (
      <ChatMessage key={props.event.id} {...props} />
    ))}
  </section>
);

beforeEach(() => page.viewport(900, 700));
afterEach(() => {
  vi.restoreAllMocks();
  vi.mocked(isUserBlocked).mockReset();
});

/** Counts the renders of each message by its text: every render reads the message's tags. */
function countDraws() {
  const draws = new Map<string, number>();
  const counted = (content: string): ChatMessageProps => {
    const event = messageBy(MIRA, content);
    const { tags } = event;
    Object.defineProperty(event, 'tags', {
      get: () => {
        draws.set(content, (draws.get(content) ?? 0) + 1);
        return tags;
      },
    });
    return { event, canWrite: true };
  };
  return { draws, counted };
}

test('a reaction re-renders only its own message', async () => {
  const { counted, draws } = countDraws();
  const [first, second] = [counted('first'), counted('second')];
  const reactions = { react: () => {}, tallies: [{ key: '👏', count: 1, pubkeys: [JONAH], mine: false }] };
  const { update, screen } = await renderMessages(draw(first, second));
  await expect.element(screen.getByText('second')).toBeVisible();
  draws.clear();
  update(draw(first, { ...second, reactions }));
  await expect.element(screen.getByRole('button', { name: '👏, 1 reaction' })).toBeVisible();
  expect([...draws.keys()]).toEqual(['second']);
});

test('changed settings re-render messages only if they affect them', async () => {
  const { counted, draws } = countDraws();
  const { screen, settings } = await renderMessages(
    <Profiler id="messages" onRender={() => draws.set('any part', (draws.get('any part') ?? 0) + 1)}>
      {draw(counted('first'), counted('second'))}
    </Profiler>,
  );
  await expect.element(screen.getByText('second')).toBeVisible();
  const drawnAfter = async (change: Partial<AppConfig>) => {
    draws.clear();
    settings.updateConfig((config) => ({ ...config, ...change }));
    await afterTwoFrames();
    return [...draws.keys()].toSorted();
  };
  await afterTwoFrames();
  expect(
    await drawnAfter({ lastChannelByServer: { 't2:a': 'b' }, mutedChannels: ['c'], channelListWidth: 300 }),
  ).toEqual([]);
  expect(await drawnAfter({ messageHoverActions: false })).toEqual(['any part', 'first', 'second']);
});

test('hovering a message shows its actions, and its menu contains all of them', async () => {
  const onReply = vi.fn<OnReply>();
  const onDelete = vi.fn<OnDelete>();
  const message: ChatMessageProps = {
    event: messageBy(ADA, 'Bring the long cable'),
    canWrite: true,
    onReply,
    onDelete,
  };
  const { screen } = await renderMessages(draw(message));
  await screen.getByText('Bring the long cable').hover();
  await screen.getByRole('button', { name: 'Reply' }).click();
  expect(onReply).toHaveBeenCalledWith(message.event);

  await screen.getByRole('button', { name: 'More actions' }).click();
  await expect.element(screen.getByRole('menuitem', { name: 'Copy text' })).toBeVisible();
  expect(screen.getByRole('menuitem', { name: 'Reply' }).query()).toBeNull();
  await userEvent.keyboard('{Escape}');

  getSelection()?.selectAllChildren(screen.getByText('Bring the long cable').element());
  await screen.getByText('Bring the long cable').click({ button: 'right' });
  const items = screen.getByRole('menuitem');
  await expect.element(items.first()).toHaveTextContent('Copy selection');
  await screen.getByRole('menuitem', { name: 'Delete message' }).click();
  await screen.getByRole('button', { name: 'Delete' }).click();
  expect(onDelete).toHaveBeenCalledWith(message.event);
  await expect.element(screen.getByRole('alertdialog')).not.toBeInTheDocument();
  expect(getComputedStyle(document.body).pointerEvents).toBe('auto');
});

test('a message that moves under the pointer shows no actions until the pointer moves', async () => {
  const [first, second] = ['first', 'second'].map((text) => ({ event: messageBy(MIRA, text), canWrite: true }));
  const { update } = await renderMessages(draw(first!));
  await userEvent.hover(rowOf(first!), { position: { x: 200, y: 10 } });
  const actionsOf = (message: ChatMessageProps) => rowOf(message).querySelector('[data-message-actions]');
  await vi.waitFor(() => expect(actionsOf(first!)).not.toBeNull());
  update(draw(second!, first!));
  await vi.waitFor(() => expect(rowOf(second!).matches(':hover')).toBe(true));
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(actionsOf(second!)).toBeNull();
  await userEvent.hover(rowOf(second!), { position: { x: 201, y: 10 } });
  await vi.waitFor(() => expect(actionsOf(second!)).not.toBeNull());
});

test('a message of a blocked account shows only a placeholder', async () => {
  vi.mocked(isUserBlocked).mockImplementation((pubkey) => pubkey === MIRA);
  const message = { event: messageBy(MIRA, 'Buy antennas'), canWrite: true, onReply: () => {}, replyCount: 3 };
  const { screen } = await renderMessages(draw(message));
  const row = screen.getByRole('article');
  await row.hover();
  await expect.element(row).toHaveTextContent(/Unavailable account.*Removed: this account is unavailable/);
  expect(screen.getByRole('button', { name: 'Reply' }).query()).toBeNull();
});

test('the keyboard reaches messages and actions; the accessible name has author, time and text', async () => {
  const onReply = vi.fn<OnReply>();
  const first = { event: messageBy(MIRA, 'Tonight at 21:40'), canWrite: true, onReply };
  const second = { event: messageBy(MIRA, 'On the roof'), continuation: true, canWrite: true, onReply };
  const { screen } = await renderMessages(draw(first, second));
  onTestFinished(watchTabKey());
  await userEvent.keyboard('{Tab}');
  await expect.element(screen.getByRole('article', { name: /^Mira 9:20 AM On the roof$/ })).toHaveFocus();
  await userEvent.keyboard('{ArrowUp}');
  await expect
    .element(screen.getByRole('article', { name: /^Mira May 20, 2026, 9:20 AM Tonight at 21:40$/ }))
    .toHaveFocus();
  await expect.element(screen.getByRole('button', { name: 'Reply' })).toBeVisible();
  await userEvent.keyboard('{Tab}{Tab}{Enter}');
  expect(onReply).toHaveBeenCalledWith(first.event);
  expect((await runAxe(document.body, { runOnly: ['wcag2a', 'wcag2aa'] })).violations).toEqual([]);
});

/** Simulates a finger that touches the element and moves along the path, with the platform's events. */
function touch(element: Element, ...path: readonly (readonly [x: number, y: number])[]) {
  const report = (type: string, [clientX, clientY]: readonly [number, number]) => {
    const touches = type === 'touchend' ? [] : [new Touch({ identifier: 1, target: element, clientX, clientY })];
    element.dispatchEvent(new TouchEvent(type, { bubbles: true, cancelable: true, touches }));
  };
  path.forEach((point, index) => report(index === 0 ? 'touchstart' : 'touchmove', point));
  report('touchend', path.at(-1) ?? [0, 0]);
}

const press = (type: string, element: Element, clientX = 0, clientY = 0) =>
  element.dispatchEvent(
    new PointerEvent(type, { bubbles: true, cancelable: true, pointerType: 'touch', pointerId: 5, clientX, clientY }),
  );
const tap = (element: Element, x = 0) => {
  press('pointerdown', element, x);
  press('pointerup', element, x);
};
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test.each([
  [
    'by 60 px to the left replies once',
    [
      [200, 50],
      [180, 50],
      [140, 52],
    ],
    1,
  ],
  [
    'by 59 px to the left does not reply',
    [
      [200, 50],
      [180, 50],
      [141, 52],
    ],
    0,
  ],
  [
    'that begins upwards does not reply',
    [
      [200, 50],
      [195, 40],
      [100, 40],
    ],
    0,
  ],
  [
    'to the right does not reply',
    [
      [100, 50],
      [200, 50],
    ],
    0,
  ],
] satisfies [string, [number, number][], number][])('a swipe %s', async (_, path, replies) => {
  useFinger();
  const onReply = vi.fn<OnReply>();
  const message = { event: messageBy(MIRA, 'Tonight at 21:40'), canWrite: true, onReply };
  await renderMessages(draw(message));
  touch(rowOf(message), ...path);
  expect(onReply).toHaveBeenCalledTimes(replies);
});

test.each([
  ['wide code does not reply', { event: messageBy(MIRA, `\`\`\`\n${'beep '.repeat(200)}\n\`\`\``) }, 'pre', 0],
  ['short code replies', { event: messageBy(MIRA, '```\nbeep\n```') }, 'pre', 1],
  [
    'the text that is being edited does not reply',
    { event: messageBy(ADA, 'Tonight at 21:40'), isEditing: true },
    'textarea',
    0,
  ],
])('a swipe to the left over %s', async (_, props, place, replies) => {
  useFinger();
  const onReply = vi.fn<OnReply>();
  await renderMessages(draw({ ...props, canWrite: true, onReply }));
  await vi.waitUntil(() => document.querySelector(place));
  touch(document.querySelector(place) as Element, [200, 50], [100, 50]);
  expect(onReply).toHaveBeenCalledTimes(replies);
});

test('a double tap replies if replyGestures is set to it, but not on a link', async () => {
  useFinger();
  const onReply = vi.fn<OnReply>();
  const message = { event: messageBy(MIRA, 'See https://example.com for more'), canWrite: true, onReply };
  const { screen } = await renderMessages(draw(message), { config: { replyGestures: 'doubleTap' } });
  const link = screen.getByRole('link').element();
  tap(link);
  tap(link);
  tap(rowOf(message));
  await pause(320);
  tap(rowOf(message));
  expect(onReply).not.toHaveBeenCalled();
  tap(rowOf(message), 20);
  expect(onReply).toHaveBeenCalledOnce();
});

test('a long press opens the message actions, and lifting the finger does not close them', async () => {
  useFinger();
  const react = vi.fn<(choice: ReactionIntent) => void>();
  const onToggleActive = vi.fn<(id: string) => void>();
  const message: ChatMessageProps = {
    event: messageBy(MIRA, 'Tonight at 21:40'),
    canWrite: true,
    reactions: { react, tallies: [] },
    onToggleActive,
  };
  const { screen, update } = await renderMessages(draw(message));
  press('pointerdown', rowOf(message));
  const sheet = screen.getByRole('dialog', { name: 'Message actions' });
  await expect.element(sheet).toBeInTheDocument();
  expect(onToggleActive).toHaveBeenCalledWith(message.event.id);
  tap(document.querySelector('.overlay') as Element);
  await pause(100);
  await expect.element(sheet).toBeInTheDocument();
  // What becomes available or is denied now must not move the actions under the finger.
  update(draw({ ...message, noReactions: true, canModerate: true, onDelete: () => {}, onTogglePin: async () => {} }));
  await pause(100);
  expect(screen.getByRole('button', { name: 'Pin message' }).elements()).toEqual([]);
  await screen.getByRole('button', { name: 'Moderation' }).click();
  await expect.element(screen.getByRole('button', { name: 'Delete message' })).toBeVisible();
  await screen.getByRole('button', { name: 'React with 👍' }).click();
  expect(react).toHaveBeenCalledWith({ content: '+' });
  await expect.element(sheet).not.toBeInTheDocument();
});
