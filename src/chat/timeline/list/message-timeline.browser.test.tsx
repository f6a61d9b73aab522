import '#src/styles/styles.css';
import { useContext, useState, type ReactNode } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import type { RelaySocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { coverPage, useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import type { TimelineEntry } from '../entries/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { EVENT_ID, MESSAGE_TEXT } from '../dom-attributes.ts';
import { dayLabel } from './dividers/day-label.ts';
import { createTimeline, drawRow, messageOf, messagesOf, NOON } from './conversation.fixture.tsx';
import { RowMenuContext } from './row-menu.tsx';

const area = () => document.querySelector('section') as HTMLElement;
const rows = () => [...document.querySelectorAll<HTMLElement>(`[${EVENT_ID}]`)];
const drawn = () => rows().map((row) => row.getAttribute(EVENT_ID));
const rowOf = (id: string) => document.querySelector<HTMLElement>(`[${EVENT_ID}="${id}"]`) as HTMLElement;
const topOf = (id: string) => rowOf(id).getBoundingClientRect().top - area().getBoundingClientRect().top;
const offCentre = (id: string) => Math.abs(topOf(id) + (rowOf(id).offsetHeight - area().clientHeight) / 2);
const resize = (id: string, px: number) => (rowOf(id).style.height = `${rowOf(id).offsetHeight + px}px`);
const distanceToBottom = () => area().scrollHeight - area().clientHeight - area().scrollTop;
const frames = async (count: number) => {
  for (let frame = 0; frame < count; frame++) await new Promise(requestAnimationFrame);
};

/** The id of the message in the middle of the view. */
function middleId(): string {
  const { left, top, height } = area().getBoundingClientRect();
  const row = document.elementsFromPoint(left + 50, top + height / 2).find((each) => each.hasAttribute(EVENT_ID));
  return row?.getAttribute(EVENT_ID) ?? rows()[0]?.getAttribute(EVENT_ID) ?? '';
}

/** Scrolls a little in each frame, as a reader does. Returns how far the text moved by itself. */
async function scrollBy(px: number, steps: number): Promise<number> {
  let slipPx = 0;
  for (let step = 0; step < steps; step++) {
    const id = middleId();
    const before = topOf(id);
    const room = px < 0 ? area().scrollTop : distanceToBottom();
    area().scrollTop += px;
    await frames(2);
    if (room >= Math.abs(px)) slipPx = Math.max(slipPx, Math.abs(topOf(id) - before + px));
  }
  return slipPx;
}

async function show(...[conversation, props]: Parameters<typeof createTimeline>) {
  const timeline = createTimeline(conversation, props);
  await open(timeline);
  return timeline;
}

async function open(timeline: ReturnType<typeof createTimeline>) {
  await render(<timeline.Chat />);
  await expect.poll(() => drawn().length).toBeGreaterThan(0);
  await frames(4);
}

/** Simulates a relay that accepts a connection. */
async function openRelay(): Promise<void> {
  const socket: RelaySocket = { send() {}, close() {}, onopen: null, onmessage: null, onclose: null, onerror: null };
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, () => socket);
  const stop = new AbortController();
  const asking = pool.relay('wss://quay.example').query([{ kinds: [9] }], { signal: stop.signal });
  await vi.waitFor(() => expect(socket.onopen).not.toBeNull());
  socket.onopen?.call(socket as WebSocket, new Event('open'));
  stop.abort();
  await asking.catch(() => {});
  await pool.close();
}

test('noteFollowing reports whether the reader is at the newest message', async () => {
  const noteFollowing = vi.fn<(isFollowing: boolean) => void>();
  await show({ messages: messagesOf(0, 100), members: { noteFollowing } });
  expect(noteFollowing).toHaveBeenLastCalledWith(true);
  await scrollBy(-200, 2);
  expect(noteFollowing).toHaveBeenLastCalledWith(false);
  await scrollBy(400, 2);
  expect(noteFollowing).toHaveBeenLastCalledWith(true);
});

test('noteFollowing reports false while “Jump to unread” is offered', async () => {
  const noteFollowing = vi.fn<(isFollowing: boolean) => void>();
  await show({ messages: messagesOf(0, 300), members: { noteFollowing } }, { newDividerId: 'm100' });
  expect(noteFollowing).toHaveBeenLastCalledWith(false);
  await page.getByRole('button', { name: 'Jump to unread' }).click();
  await page.getByRole('button', { name: 'Jump to present' }).click();
  await expect.poll(() => noteFollowing.mock.lastCall).toEqual([true]);
});

test.each([
  ['keeps the page covered while it syncs', true],
  ['uncovers the page once it has synced', false],
])('a conversation that contains only a timer notice %s', async (_, syncing) => {
  coverPage();
  const timer: TimelineEntry = { id: 'timer', createdAt: NOON, author: 'ann', draw: () => <p>Timer</p> };
  const { Chat } = createTimeline({ messages: [] }, { entries: [timer], syncing });
  const Cover = () => useIsPageCovered() && <output>Covered</output>;
  await render([<Chat key="chat" />, <Cover key="cover" />]);
  await expect.element(page.getByText('Timer')).toBeVisible();
  expect(page.getByRole('status').elements()).toHaveLength(syncing ? 1 : 0);
});

test('a timeline of 10,000 messages opens at the newest, and renders 30 rows', async () => {
  await show({ messages: messagesOf(0, 10_000) });
  expect(drawn()).toHaveLength(30);
  expect(drawn().at(-1)).toBe('m9999');
  expect(distanceToBottom()).toBeLessThan(1);
});

test('short messages fill the view from the first frame on that shows them', async () => {
  const isFilled: boolean[] = [];
  const watcher = new MutationObserver(() => {
    if (drawn().length > 0) isFilled.push(area().scrollHeight > area().clientHeight);
  });
  watcher.observe(document.body, { childList: true, subtree: true });
  const renderMessage = ({ id }: TimelineMessage) => <p {...{ [EVENT_ID]: id }}>{id}</p>;
  const { Chat } = createTimeline({ messages: messagesOf(0, 100) }, { renderMessage });
  await render(<Chat />);
  await vi.waitFor(() => expect(isFilled).not.toEqual([]));
  watcher.disconnect();
  expect(isFilled).not.toContain(false);
});

test('scrolling through a long history does not shift the text, and renders at most 304 rows', async () => {
  await show({ messages: messagesOf(0, 2000) });
  let most = 0;
  for (const [px, steps] of [
    [-400, 50],
    [400, 50],
  ] as const) {
    expect(await scrollBy(px, steps)).toBeLessThan(1);
    most = Math.max(most, drawn().length);
  }
  expect(most).toBeLessThanOrEqual(304);
  expect(drawn().at(-1)).toBe('m1999');
});

test('older pages load above the reader without moving the text', async () => {
  let oldest = 900;
  const loadOlder = vi.fn<() => Promise<number>>(async () => {
    await frames(3);
    const page = messagesOf(oldest - 50, oldest);
    oldest -= 50;
    update(({ messages, members }) => ({
      messages: [...page, ...messages],
      members: { ...members, hasMore: oldest > 0 },
    }));
    return page.length;
  });
  const { update } = await show({ messages: messagesOf(900, 1000), members: { loadOlder, hasMore: true } });
  expect(loadOlder).not.toHaveBeenCalled();
  expect(await scrollBy(-200, 60)).toBeLessThan(1);
  expect(oldest).toBeLessThan(800);
  // The last request can still be running.
  await vi.waitFor(() => expect(loadOlder.mock.calls.length).toBe((900 - oldest) / 50));
});

test('after an empty page, older messages are requested again only if the reader scrolls', async () => {
  const loadOlder = vi.fn<() => Promise<number>>(async () => {
    update(({ messages, members }) => ({ messages, members: { ...members, isLoadingOlder: true } }));
    await frames(1);
    update(({ messages, members }) => ({ messages, members: { ...members, isLoadingOlder: false } }));
    return 0;
  });
  const { update } = await show({ messages: messagesOf(900, 1000), members: { loadOlder, hasMore: true } });
  await scrollBy(-2_000, 10);
  await frames(10);
  const { length } = loadOlder.mock.calls;
  await frames(30);
  expect(loadOlder).toHaveBeenCalledTimes(length);
  // Messages that arrive by another way are rendered regardless.
  update(({ members, messages }) => ({ members, messages: [...messagesOf(890, 900), ...messages] }));
  await expect.poll(drawn).toContain('m890');
  area().scrollTop = 50;
  await frames(3);
  area().scrollTop = 0;
  await expect.poll(() => loadOlder.mock.calls.length).toBeGreaterThan(length);
});

test.each([
  ['the top of the list', messagesOf(900, 1000)],
  ['a conversation too short to scroll', [messageOf(999)]],
])('older messages above %s that failed to load are requested again once a relay connects', async (_, messages) => {
  let isAway = true;
  const loadOlder = vi.fn<() => Promise<number>>(async () => {
    if (isAway) throw new Error('no relay');
    update(({ members }) => ({ members: { ...members, hasMore: false }, messages: messagesOf(890, 1000) }));
    return 10;
  });
  const { update } = await show({ messages, members: { loadOlder, hasMore: true } });
  const scrollUp = () => scrollBy(-2_000, 10).then(() => area().scrollTop);
  // Rows that render late push the reader down again.
  await expect.poll(scrollUp).toBe(0);
  await frames(10);
  const { length } = loadOlder.mock.calls;
  isAway = false;
  await frames(10);
  expect(loadOlder).toHaveBeenCalledTimes(length);
  await openRelay();
  await expect.poll(() => drawn().length).toBeGreaterThan(messages.length);
  expect(loadOlder).toHaveBeenCalledTimes(length + 1);
});

test.each([
  ['once if a relay keeps reconnecting', {}, 1],
  ['never if loading may ask the user for approval', { olderMayPrompt: true }, 0],
])('older messages that no relay returns are requested again %s', async (_, members, times) => {
  const loadOlder = vi.fn<() => Promise<number>>(async () => 0);
  await show({ messages: messagesOf(900, 1000), members: { ...members, loadOlder, hasMore: true } });
  await scrollBy(-2_000, 10);
  await frames(10);
  const { length } = loadOlder.mock.calls;
  expect(length, 'once for each step up, at most').toBeLessThanOrEqual(10);
  for (let opened = 0; opened < 3; opened++) {
    await openRelay();
    await frames(10);
  }
  expect(loadOlder).toHaveBeenCalledTimes(length + times);
});

test('the topmost text stays in place when it joins a group of older messages by its author', async () => {
  const byAnn = (from: number, to: number) => messagesOf(from, to).map((message) => ({ ...message, pubkey: 'ann' }));
  let deliver = () => {};
  const loadOlder = async () => {
    await new Promise<void>((resolve) => (deliver = resolve));
    update(({ messages }) => ({ messages: [...byAnn(50, 100), ...messages], members: { hasMore: false } }));
    return 50;
  };
  const renderMessage = (message: TimelineMessage, continuation: boolean) => (
    <div {...{ [EVENT_ID]: message.id }}>
      {!continuation && <b style={{ display: 'block', height: 24 }}>Ann</b>}
      <p {...{ [MESSAGE_TEXT]: '' }} style={{ margin: 0, height: 40 }}>
        {message.content}
      </p>
    </div>
  );
  const conversation = { messages: byAnn(100, 200), members: { loadOlder, hasMore: true } };
  const { update } = await show(conversation, { renderMessage });
  await scrollBy(-400, 12);
  const text = () => rowOf('m100').querySelector('p')?.getBoundingClientRect().top ?? 0;
  const before = text();
  expect(rowOf('m100').textContent).toContain('Ann');
  deliver();
  let slipPx = 0;
  for (let frame = 0; frame < 20; frame++) {
    await frames(1);
    const hasRowAbove = drawn()[0] !== 'm100';
    expect(rowOf('m100').textContent?.includes('Ann')).toBe(!hasRowAbove);
    slipPx = Math.max(slipPx, Math.abs(text() - before));
  }
  expect(drawn()[0]).not.toBe('m100');
  expect(slipPx).toBeLessThan(1);
});

test('visible messages fold in place when they are quarantined, and older ones render above', async () => {
  const { update } = await show({ messages: messagesOf(0, 500) });
  await scrollBy(-100, 15);
  const readTopPx = topOf(drawn().find((id) => topOf(id ?? '') > 0) ?? '');
  const copies = drawn().slice(0, -15) as string[];
  update(({ messages }) => ({ messages, members: { quarantinedIds: new Set(copies) } }));
  await expect.poll(() => Number(drawn()[0]?.slice(1))).toBeLessThan(Number(copies[0]?.slice(1)));
  await frames(4);
  const notice = page.getByRole('button', { name: 'similar messages' });
  await expect.element(notice).toBeInTheDocument();
  const foldedTopPx = notice.element().getBoundingClientRect().top - area().getBoundingClientRect().top;
  expect(Math.abs(foldedTopPx - readTopPx)).toBeLessThan(60);
});

test('a range of old messages loads newer pages below it, until the reader jumps to the present', async () => {
  let newest = 1100;
  const loadNewer = vi.fn<() => Promise<number>>(async () => {
    await frames(3);
    const page = messagesOf(newest, (newest += 50));
    update(({ messages, members }) => ({ messages: [...messages, ...page], members }));
    return page.length;
  });
  const returnToPresent = () => update(() => ({ messages: messagesOf(9000, 9100) }));
  const members = { loadNewer, returnToPresent, hasNewer: true };
  const { handle, update } = await show({ messages: messagesOf(1000, 1100), members });
  handle.current?.scrollToMessage('m1020');
  await frames(4);
  area().dispatchEvent(new WheelEvent('wheel'));
  expect(await scrollBy(200, 60)).toBeLessThan(1);
  expect(newest).toBeGreaterThan(1200);
  expect(Number(drawn().at(-1)?.slice(1))).toBeGreaterThan(1200);
  await page.getByRole('button', { name: 'Jump to present' }).click();
  await frames(6);
  expect(drawn().at(-1)).toBe('m9099');
  expect(distanceToBottom()).toBeLessThan(1);
});

test('a growing row moves neither the reader nor the newest message', async () => {
  await show({ messages: messagesOf(0, 100) });
  const grow = async (id: string) => {
    resize(id, 300);
    await frames(2);
  };
  await grow('m95');
  expect(distanceToBottom()).toBeLessThan(1);
  await scrollBy(-100, 10);
  const [id, before] = [middleId(), topOf(middleId())];
  await grow(drawn()[0] ?? '');
  expect(topOf(id)).toBeCloseTo(before, 0);
});

test.each([
  ['immediately', () => area().scrollTop],
  ['after a frame', () => new Promise((resolve) => setTimeout(resolve))],
  [
    'after a click on it',
    () => {
      rowOf('m95').dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
      rowOf('m95').click();
      return area().scrollTop;
    },
  ],
])('a card that shrinks and grows again %s leaves the newest message in view', async (_, laidOut) => {
  await show({ messages: messagesOf(0, 100) });
  for (const shrinkPx of [10, 100]) {
    resize('m95', 200);
    await frames(3);
    resize('m95', -shrinkPx);
    await laidOut();
    resize('m95', 350);
    await frames(3);
    expect(distanceToBottom()).toBeLessThan(1);
  }
});

test.each([
  ['a reader', 100, () => area().dispatchEvent(new WheelEvent('wheel'))],
  ['a script', 400, () => {}],
])('%s can scroll away from the newest message while a card grows', async (_, px, press) => {
  await show({ messages: messagesOf(0, 100) });
  press();
  area().scrollTop -= px;
  resize('m95', 50);
  await frames(3);
  expect(distanceToBottom()).toBeGreaterThanOrEqual(px);
});

test('a row at the upper edge grows upwards out of view, unless the reader has pressed it', async () => {
  await show({ messages: messagesOf(0, 100) });
  await scrollBy(-100, 10);
  const top = drawn().find((id) => topOf(id ?? '') + rowOf(id ?? '').offsetHeight > 0) ?? '';
  // Scrolls the first line of this row out of view.
  area().scrollTop += topOf(top) + 10;
  await frames(3);
  const grow = async () => {
    const [next, before] = [`m${Number(top.slice(1)) + 1}`, topOf(top)];
    const nextBefore = topOf(next);
    rowOf(top).style.height = `${rowOf(top).offsetHeight + 50}px`;
    await frames(2);
    return [topOf(top) - before, topOf(next) - nextBefore].map(Math.round);
  };
  expect(await grow()).toEqual([-50, 0]);
  area().scrollTop += topOf(top) + 10;
  await frames(3);
  rowOf(top).dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(await grow()).toEqual([0, 50]);
});

test('a jump centres its message until the reader scrolls; “Jump to present” leads back', async () => {
  const { handle } = await show({ messages: messagesOf(0, 10_000) });
  expect(handle.current?.scrollToMessage('m99999')).toBe(false);
  expect(handle.current?.scrollToMessage('m5000')).toBe(true);
  await frames(4);
  expect(offCentre('m5000')).toBeLessThan(1);
  rowOf('m4998').style.height = '500px';
  await frames(2);
  expect(offCentre('m5000')).toBeLessThan(1);
  expect(rowOf('m5000').getAnimations().length).toBeGreaterThan(0);

  area().dispatchEvent(new WheelEvent('wheel'));
  area().scrollTop += 100;
  await frames(3);
  expect(offCentre('m5000')).toBeCloseTo(100, 0);

  await page.getByRole('button', { name: 'Jump to present' }).click();
  await frames(6);
  expect(drawn().at(-1)).toBe('m9999');
  expect(distanceToBottom()).toBeLessThan(1);
  await expect.element(page.getByRole('button', { name: 'Jump to present' })).not.toBeInTheDocument();
});

test('the target of a jump stays centred when the messages around it load', async () => {
  const { handle, update } = await show({ messages: [messageOf(100), messageOf(500), ...messagesOf(9000, 9100)] });
  handle.current?.scrollToMessage('m500');
  await frames(4);
  update(() => ({ messages: messagesOf(400, 600), members: { hasNewer: true } }));
  await frames(8);
  expect(offCentre('m500')).toBeLessThan(1);
});

test('new messages scroll a reader at the bottom, but not one further up', async () => {
  const { update } = await show({ messages: messagesOf(0, 200) });
  const arrive = async (number: number) => {
    update(({ messages }) => ({ messages: [...messages, messageOf(number)] }));
    await frames(2);
  };
  await arrive(200);
  expect(distanceToBottom()).toBeLessThan(1);
  await scrollBy(-100, 5);
  const [id, before] = [middleId(), topOf(middleId())];
  for (let number = 201; number < 600; number++)
    update(({ messages }) => ({ messages: [...messages, messageOf(number)] }));
  await arrive(600);
  expect(topOf(id)).toBeCloseTo(before, 0);
  for (let number = 601; number < 610; number++) await arrive(number);
  expect(drawn()).not.toContain('m609'); // the window stops growing while its end is out of view
  expect(topOf(id)).toBeCloseTo(before, 0);
});

test('a burst of 30 messages renders each new row once', async () => {
  const renderMessage = vi.fn<(message: TimelineMessage) => ReactNode>(drawRow);
  const { update } = await show({ messages: messagesOf(0, 100) }, { renderMessage });
  renderMessage.mockClear();
  for (let number = 100; number < 130; number++) {
    update(({ messages }) => ({ messages: [...messages, messageOf(number)] }));
    await Promise.resolve();
  }
  await frames(4);
  expect(drawn().at(-1)).toBe('m129');
  expect(new Set(renderMessage.mock.calls.map(([{ id }]) => id)).size).toBe(30);
  expect(renderMessage).toHaveBeenCalledTimes(30);
});

test('the first unread message has a divider, and “Jump to unread” disappears after one use', async () => {
  await show({ messages: messagesOf(0, 300) }, { newDividerId: 'm100' });
  const button = page.getByRole('button', { name: 'Jump to unread' });
  await button.click();
  await frames(4);
  const divider = page.getByRole('separator', { name: 'New messages' }).element();
  expect(divider.getBoundingClientRect().bottom).toBeLessThan(rowOf('m100').getBoundingClientRect().top);
  expect(divider.getBoundingClientRect().top).toBeGreaterThan(rowOf('m99').getBoundingClientRect().bottom);
  await expect.element(button).not.toBeInTheDocument();
  await scrollBy(400, 3);
  await expect.element(button).not.toBeInTheDocument();
});

test('“Jump to unread” loads older pages until it reaches the first unread message', async () => {
  const firstUnread = 120;
  let oldest = 900;
  const loadOlder = async () => {
    await frames(3);
    const page = messagesOf(oldest - 50, oldest);
    oldest -= 50;
    update(({ messages }) => conversationOf([...page, ...messages]));
    await frames(3); // The rows render before the load has ended.
    return page.length;
  };
  const conversationOf = (messages: readonly TimelineMessage[]) => ({
    messages,
    members: { loadOlder, hasMore: oldest > 0 },
    newDividerId: `m${Math.max(oldest, firstUnread)}`,
  });
  const { update } = await show(conversationOf(messagesOf(oldest, 1000)));
  const button = page.getByRole('button', { name: 'Jump to unread' });
  await button.click();
  await expect.poll(() => drawn().includes(`m${firstUnread - 1}`)).toBe(true);
  await frames(10);
  expect(Math.abs(topOf(`m${firstUnread}`) - area().clientHeight / 2)).toBeLessThan(50);
  await expect.element(button).not.toBeInTheDocument();
});

test('a new day that begins with an unread message has one combined divider', async () => {
  const nextDay = messageOf(2, { created_at: NOON + 86_400 });
  await show({ messages: [...messagesOf(0, 2), nextDay] }, { newDividerId: nextDay.id });
  const lines = [...document.querySelectorAll('section > div > :not(:has([data-event-id]))')];
  expect(lines.map((line) => line.textContent)).toEqual([`${dayLabel(nextDay.created_at)}New`]);
});

test('a jump to a folded message opens its fold', async () => {
  const messages = messagesOf(0, 50);
  const quarantinedIds = new Set(['m30', 'm31', 'm32']);
  const { handle } = await show({ messages, members: { quarantinedIds } });
  const notice = page.getByRole('button', { name: '3 similar messages from 3 accounts' });
  await expect.element(notice).toBeInTheDocument();
  expect(drawn()).not.toContain('m31');
  expect(handle.current?.scrollToMessage('m31')).toBe(true);
  await frames(4);
  expect(offCentre('m31')).toBeLessThan(1);
  await page.getByRole('button', { name: 'Hide similar messages' }).click();
  expect(drawn()).not.toContain('m31');
});

test('a jump opens a long fold far above, which stays open while the reader scrolls', async () => {
  const quarantinedIds = new Set(messagesOf(100, 400).map(({ id }) => id));
  const { handle } = await show({ messages: messagesOf(0, 1000), members: { quarantinedIds } });
  expect(handle.current?.scrollToMessage('m200')).toBe(true);
  await frames(6);
  expect(offCentre('m200')).toBeLessThan(1);
  area().dispatchEvent(new WheelEvent('wheel'));
  expect(await scrollBy(-300, 25)).toBeLessThan(1);
  expect(Number(middleId().slice(1))).toBeLessThan(130);
  expect(drawn()).toContain('m150');
});

function RowWithMenu({ message }: { readonly message: TimelineMessage }) {
  const openMenu = useContext(RowMenuContext);
  const [isOpen, setIsOpen] = useState(false);
  const menu = { items: <DropdownMenuItem>Copy {message.id}</DropdownMenuItem>, onOpenChange: setIsOpen };
  return (
    <div
      role="presentation"
      {...{ [EVENT_ID]: message.id }}
      data-busy={isOpen}
      onContextMenu={(event) => openMenu?.(event, menu)}
    >
      {message.content}
    </div>
  );
}

test('all rows share one context menu', async () => {
  const renderMessage = (message: TimelineMessage) => <RowWithMenu message={message} />;
  await show({ messages: messagesOf(0, 5) }, { renderMessage });
  await page.getByText('message 1').click({ button: 'right' });
  await expect.element(page.getByRole('menuitem')).toHaveTextContent('Copy m1');
  expect(rowOf('m1').dataset.busy).toBe('true');
  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByRole('menu')).not.toBeInTheDocument();
  expect(rowOf('m1').dataset.busy).toBe('false');
  await page.getByText('message 3').click({ button: 'right' });
  await expect.element(page.getByRole('menuitem')).toHaveTextContent('Copy m3');
});

test('a conversation too short to scroll loads older pages until two are empty', async () => {
  let oldest = 100;
  const loadOlder = vi.fn<() => Promise<number>>(async () => {
    if (oldest === 98) return 0;
    const message = messageOf(--oldest);
    timeline.update(({ messages, members }) => ({ messages: [message, ...messages], members }));
    return 1;
  });
  const timeline = createTimeline({ messages: [messageOf(100)], members: { loadOlder, hasMore: true } });
  await open(timeline);
  await expect.poll(() => loadOlder.mock.calls.length).toBe(4);
  await frames(10);
  expect(loadOlder).toHaveBeenCalledTimes(4);
  expect(drawn()).toEqual(['m98', 'm99', 'm100']);
});

test('deleting a message far above does not move the text', async () => {
  const { update } = await show({ messages: messagesOf(0, 500) });
  await scrollBy(-400, 10);
  const [id, first, before] = [middleId(), drawn()[0], topOf(middleId())];
  update(({ messages }) => ({ messages: messages.filter((message) => message.id !== first) }));
  await vi.waitFor(() => expect(drawn()).not.toContain(first));
  await frames(5);
  expect(topOf(id)).toBeCloseTo(before, 0);
});

test('muting the author of the first rendered row does not move the text', async () => {
  const { Chat } = createTimeline({ messages: messagesOf(0, 500) });
  const chatWithout = (muted: readonly string[]) => (
    <MuteListContext value={{ mutedPubkeys: new Set(muted), ready: true, wireReady: true, configReady: true }}>
      <Chat />
    </MuteListContext>
  );
  const screen = await render(chatWithout([]));
  await frames(5);
  await scrollBy(-400, 10);
  const muted = Number(drawn()[0]?.slice(1)) % 3;
  const id = drawn().find((each) => topOf(each ?? '') >= 0 && Number(each?.slice(1)) % 3 !== muted) ?? '';
  const before = topOf(id);
  await screen.rerender(chatWithout([`person ${muted}`]));
  await frames(5);
  expect(topOf(id)).toBeCloseTo(before, 0);
});
