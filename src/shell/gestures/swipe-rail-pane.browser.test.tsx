import '#src/styles/styles.css';
import { useContext, useState } from 'react';
import { beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { runBackHandlers } from './back-stack.ts';
import { PaneCoveredContext } from './pane-covered.ts';
import { preloadSwipePane, SwipeRailPane } from './swipe-rail-pane.tsx';
import { touch, type Point } from './touch.fixture.ts';

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Drags and then holds still before lifting, so that only the distance counts. */
async function drag(from: Point, to: Point): Promise<void> {
  await touch('touchStart', from);
  for (const share of [0.25, 0.5, 0.75, 1]) {
    await touch('touchMove', [from[0] + (to[0] - from[0]) * share, from[1] + (to[1] - from[1]) * share]);
  }
  await wait(80);
}

interface PlaceProps {
  readonly follows?: boolean;
  readonly canClose?: boolean;
  readonly leavesApp?: boolean;
}

function Place({ follows = true, canClose = true, leavesApp = true }: PlaceProps) {
  const [open, setOpen] = useState(false);
  const change = (next: boolean) => follows && setOpen(next);
  return (
    <AppContext value={settingsOf({ androidBackLeavesApp: leavesApp })}>
      <div className="flex h-screen">
        <SwipeRailPane
          underlay={<nav className="flex-1">list</nav>}
          open={open}
          onReveal={() => change(true)}
          onClose={() => change(false)}
          canClose={canClose}
        >
          <main className="flex-1 overflow-y-auto">
            <button type="button" hidden onClick={() => setOpen(true)}>
              Open
            </button>
            <div data-testid="strip" className="h-24 w-full overflow-x-auto">
              <div className="h-24 w-[200%]">wide</div>
            </div>
            <div className="h-[200vh]">page</div>
            <Covered />
          </main>
        </SwipeRailPane>
      </div>
    </AppContext>
  );
}

const Covered = () => <output data-testid="covered">{String(useContext(PaneCoveredContext))}</output>;

async function show(props: PlaceProps = {}) {
  const screen = await render(<Place {...props} />);
  const main = screen.getByText('page').element().closest('main') as HTMLElement;
  const left = () => Math.round(main.getBoundingClientRect().left);
  await expect.poll(left).toBe(0);
  await wait(250); // Waits until it has slid in.
  return { screen, main, left, width: window.innerWidth };
}

beforeAll(async () => {
  // At this width there is only one column, even with a mouse.
  await page.viewport(390, 800);
  preloadSwipePane();
  await vi.dynamicImportSettled();
});

test('the page follows the finger, and uncovers the list after a quarter of the width', async () => {
  const { left, screen, width } = await show();
  const list = screen.getByText('list', { exact: true });
  expect(list.query()).toBeNull(); // The list is mounted after the page, or when a drag uncovers it.
  await drag([60, 400], [130, 405]);
  expect(left()).toBe(70);
  await expect.element(list).toBeVisible();
  await touch('touchEnd');
  await expect.poll(left).toBe(0);

  await drag([60, 400], [200, 405]);
  await touch('touchEnd');
  await expect.poll(left).toBe(width);
  await expect.element(screen.getByTestId('covered')).toHaveTextContent('true');

  await drag([300, 400], [150, 405]);
  await touch('touchEnd');
  await expect.poll(left).toBe(0);
  await expect.element(screen.getByTestId('covered')).toHaveTextContent('false');
});

test.each<[string, Point, Point]>([
  ['vertically', [100, 500], [150, 380]],
  ['against the opening direction', [300, 400], [100, 400]],
])('the page stays in place if a finger moves %s', async (_, from, to) => {
  const { left } = await show();
  await drag(from, to);
  expect(left()).toBe(0);
  await touch('touchEnd');
});

test('a horizontally scrolled element takes the swipe until it is back at its start', async () => {
  const { screen, left } = await show();
  const strip = screen.getByTestId('strip').element();
  strip.scrollLeft = 120;
  await drag([60, 40], [260, 45]);
  expect(left()).toBe(0);
  await touch('touchEnd');
  await expect.poll(() => strip.scrollLeft).toBe(0);
  await drag([60, 40], [260, 45]);
  expect(left()).toBe(200);
  await touch('touchEnd');
});

test.each<[string, (main: HTMLElement) => Promise<void> | void, boolean]>([
  ['a second finger', () => touch('touchStart', [160, 400], [250, 500]), false],
  ['opening the list by a button', (main) => main.querySelector('button')?.click(), true],
])('%s ends the drag', async (_, interrupt, isOpen) => {
  const { left, main, width } = await show();
  await drag([60, 400], [160, 400]);
  await interrupt(main);
  await expect.poll(left).toBe(isOpen ? width : 0);
  await touch('touchEnd');
  await wait(250);
  expect(left()).toBe(isOpen ? width : 0);
});

test('the page stays mounted and visible when the viewport becomes wider or narrower', async () => {
  const { main, left, width } = await show();
  onTestFinished(() => page.viewport(390, 800));
  await page.viewport(1_100, 800);
  await expect.poll(left).toBeGreaterThan(100);
  expect([main.isConnected, main.checkVisibility({ visibilityProperty: true })]).toEqual([true, true]);
  await page.viewport(390, 800);
  await expect.poll(left).toBe(0);
  expect(main.isConnected).toBe(true);
  await drag([60, 400], [200, 405]);
  await touch('touchEnd');
  await expect.poll(left).toBe(width);
  await page.viewport(1_100, 800);
  await expect.poll(() => main.checkVisibility({ visibilityProperty: true })).toBe(true);
});

test('the page covers the list again if its owner ignores onReveal', async () => {
  const { left, width } = await show({ follows: false });
  await drag([60, 400], [260, 400]);
  await touch('touchEnd');
  await expect.poll(left).toBe(width);
  await expect.poll(left).toBe(0);
});

test.each<[string, PlaceProps, boolean]>([
  ['leaves the app', {}, true],
  ['covers the list if androidBackLeavesApp is off', { leavesApp: false }, false],
  ['leaves the app if the list can’t be covered', { leavesApp: false, canClose: false }, true],
])('Back on a phone uncovers the list, and then %s', async (_, props, leaves) => {
  const minimizeApp = vi.fn<() => Promise<void>>(async () => {});
  const shell = installPhoneShell('android', { App: { minimizeApp } });
  const { left, width } = await show(props);
  expect(runBackHandlers()).toBe(true);
  await expect.poll(left).toBe(width);
  expect(runBackHandlers()).toBe(true);
  await expect.poll(left).toBe(leaves ? width : 0);
  expect(minimizeApp).toHaveBeenCalledTimes(leaves ? 1 : 0);
  shell.remove();
});
