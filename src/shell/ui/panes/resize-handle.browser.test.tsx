import '#src/styles/styles.css';
import { beforeEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { AppProvider } from '../../theme/app-provider.tsx';
import type { SidePanel } from '../../theme/panel-widths.ts';
import { ResizeHandle } from './resize-handle.tsx';

const KEY = 'pane-test';
const stored = (): Partial<AppConfig> => JSON.parse(localStorage.getItem(KEY) ?? '{}') as Partial<AppConfig>;

/** The classes that determine each pane's width. */
const WIDTHS = { channel: 'w-(--channel-list-w,13.5rem)', member: 'w-(--member-list-w,16.5rem)', thread: 'w-75' };

async function show(pane: SidePanel, config: Partial<AppConfig> = {}) {
  localStorage.setItem(KEY, JSON.stringify(config));
  const screen = await render(
    <AppProvider storageKey={KEY}>
      <aside className={`relative h-40 ${WIDTHS[pane]}`}>
        <ResizeHandle pane={pane} />
      </aside>
    </AppProvider>,
  );
  const handle = screen.getByRole('separator').element() as HTMLElement;
  handle.setPointerCapture = () => {}; // Pointer capture fails for synthetic events.
  const send = (type: string, clientX = 500) =>
    handle.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, clientX }));
  const press = (key: string) => handle.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, key }));
  return { aside: handle.parentElement as HTMLElement, press, screen, send };
}
type Shown = Awaited<ReturnType<typeof show>>;

const drag =
  (by: number, end = 'pointerup') =>
  ({ send }: Shown) => {
    send('pointerdown');
    send('pointermove', 500 + by);
    send(end, 500 + by);
  };

beforeEach(() => page.viewport(1300, 800));

test.each<[string, SidePanel, Partial<AppConfig>, (shown: Shown) => void, Partial<AppConfig>]>([
  ['a drag to the right widens the channel list up to its limit', 'channel', {}, drag(300), { channelListWidth: 400 }],
  ['a drag to the left widens the member list', 'member', {}, drag(-100), { memberListWidth: 364 }],
  [
    'a drag resizes a thread panel from its visible width, not the stored one',
    'thread',
    { threadPanelWidth: 700 },
    drag(-50),
    { threadPanelWidth: 350 },
  ],
  [
    'a cancelled drag changes nothing',
    'channel',
    { channelListWidth: 250 },
    drag(60, 'pointercancel'),
    { channelListWidth: 250 },
  ],
  ['a click changes nothing', 'channel', { channelListWidth: 250 }, drag(0), { channelListWidth: 250 }],
  [
    'the right arrow key widens the channel list',
    'channel',
    {},
    ({ press }) => press('ArrowRight'),
    { channelListWidth: 232 },
  ],
  [
    'the right arrow key narrows the member list',
    'member',
    {},
    ({ press }) => press('ArrowRight'),
    { memberListWidth: 248 },
  ],
  ['a double click resets the width', 'channel', { channelListWidth: 250 }, ({ send }) => send('dblclick'), {}],
])('ResizeHandle: %s', async (_, pane, before, act, after) => {
  const shown = await show(pane, before);
  act(shown);
  const key = `${pane}${pane === 'thread' ? 'Panel' : 'List'}Width` as const as keyof AppConfig;
  await expect.poll(() => stored()[key]).toBe(after[key]);
  expect(document.documentElement.dataset.paneResizing).toBeUndefined();
  await expect.poll(() => shown.aside.offsetWidth).toBe(pane === 'thread' ? 300 : (after[key] ?? 216));
});

test('a panel follows the pointer during a drag, but its width is not stored before the end', async () => {
  const { aside, screen, send } = await show('channel');
  send('pointerdown');
  send('pointermove', 540);
  expect([aside.offsetWidth, stored().channelListWidth]).toEqual([256, undefined]);
  expect(document.documentElement.dataset.paneResizing).toBe('');
  await screen.unmount();
  expect(document.documentElement.dataset.paneResizing).toBeUndefined();
  expect(document.documentElement.style.getPropertyValue('--channel-list-w')).toBe('');
});
