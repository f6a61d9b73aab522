import '#src/styles/styles.css';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { getFrequentReactions } from '#src/personal/reactions/frequent-reactions.ts';
import type { ReactionIntent, ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { touch, useFinger } from '#src/shell/gestures/touch.fixture.ts';
import { ADA, JONAH, LENA, MIRA, renderMessages } from '../message.fixture.tsx';
import { EmojiGlyph } from './emoji-glyph.tsx';
import { ReactionBar } from './reaction-bar.tsx';

const THUMBS: ReactionTally = { key: '👍', count: 2, pubkeys: [MIRA, JONAH], mine: false };
const CLAPS: ReactionTally = { key: '👏', count: 1, pubkeys: [LENA], mine: true, mineEventId: 'a1' };

async function showBar(canReact = true) {
  const onReact = vi.fn<(choice: ReactionIntent) => void>();
  const { screen } = await renderMessages(
    <div className="p-40">
      <button type="button">Before</button>
      <ReactionBar tallies={[THUMBS, CLAPS]} canReact={canReact} onReact={onReact} />
      <button type="button">After</button>
    </div>,
  );
  const thumbs = screen.getByRole('button', { name: '👍, 2 reactions' });
  return { screen, onReact, thumbs, card: screen.getByRole('dialog', { name: '👍, 2 reactions' }) };
}

const press = (type: string, target: Element, clientX = 0) =>
  target.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerType: 'touch', clientX }));
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

beforeEach(() => page.viewport(900, 700));

test('clicking a reaction adds it, or removes the user’s own', async () => {
  const { screen, onReact, thumbs } = await showBar();
  await thumbs.click();
  await screen.getByRole('button', { name: '👏, 1 reaction' }).click();
  expect(onReact.mock.calls).toEqual([[{ content: '+' }], [{ content: '👏', mineEventId: 'a1' }]]);
  expect(getFrequentReactions(ADA).map(({ key }) => key)).toEqual(['👍']);
});

test('an invisible emoji is shown as a question mark', async () => {
  const { screen } = await renderMessages(<EmojiGlyph emojiKey={'\u200b'} />);
  await expect.element(screen.getByText('❓')).toBeVisible();
});

test('hovering a reaction lists its users, even if the reader cannot react', async () => {
  const { screen, onReact, thumbs, card } = await showBar(false);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  await thumbs.hover();
  vi.advanceTimersByTime(300);
  expect(card.query()).toBeNull();
  vi.advanceTimersByTime(50);
  vi.useRealTimers();
  await expect.element(card).toHaveTextContent('MMiraJJonah');
  await thumbs.click();
  await expect.element(card).toBeVisible();
  expect(onReact).not.toHaveBeenCalled();
  await screen.getByRole('button', { name: 'After' }).hover();
  await expect.element(card).not.toBeInTheDocument();
});

test('a long press lists the users without reacting, unless the finger moves', async () => {
  const { onReact, thumbs, card } = await showBar();
  const pill = thumbs.element() as HTMLElement;
  press('pointerdown', pill);
  press('pointermove', pill, 11);
  await pause(500);
  expect(card.query()).toBeNull();
  press('pointerdown', pill);
  await expect.element(card).toBeVisible();
  press('pointerup', pill);
  pill.click();
  expect(onReact).not.toHaveBeenCalled();
  pill.click();
  expect(onReact).toHaveBeenCalledOnce();
});

test('the list of users stays open after the finger of a long press is lifted', async () => {
  onTestFinished(() => void vi.restoreAllMocks());
  useFinger();
  const { onReact, thumbs, card } = await showBar();
  const { height, left, top, width } = thumbs.element().getBoundingClientRect();
  await touch('touchStart', [left + width / 2, top + height / 2]);
  await expect.element(card).toBeVisible();
  // The card takes the focus as soon as one of its rows is replaced.
  card.element().focus();
  await touch('touchEnd');
  await pause(200);
  await expect.element(card).toBeVisible();
  expect(onReact).not.toHaveBeenCalled();
});

test('keyboard focus opens the list of users, and Escape closes only that list', async () => {
  const { screen, thumbs, card } = await showBar();
  const onEscape = vi.fn<(event: KeyboardEvent) => void>();
  document.addEventListener('keydown', onEscape);
  screen.getByRole('button', { name: 'Before' }).element().focus();
  await userEvent.keyboard('{Tab}');
  await expect.element(card).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await expect.element(card).not.toBeInTheDocument();
  await expect.element(thumbs).toHaveFocus();
  expect(onEscape.mock.lastCall?.[0].defaultPrevented).toBe(true);
  await userEvent.keyboard('{Tab}{Tab}');
  await expect.element(screen.getByRole('button', { name: 'After' })).toHaveFocus();
  document.removeEventListener('keydown', onEscape);
});
