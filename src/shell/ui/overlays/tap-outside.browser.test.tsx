import '#src/styles/styles.css';
import type { ReactNode } from 'react';
import { beforeAll, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { tap, touch, useFinger } from '../../gestures/touch.fixture.ts';
import { AppProvider } from '../../theme/app-provider.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../inputs/select.tsx';
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../menus/dropdown-menu.tsx';
import { PointMenuView } from '../menus/point-menu-view.tsx';
import { PointMenu, useContextMenuState } from '../menus/point-menu.tsx';
import { lazyPart } from '../parts/lazy-part.tsx';
import { Popover, PopoverContent, PopoverTrigger } from './popover.tsx';

beforeAll(useFinger);

const Menu = ({ modal, stays = false }: { readonly modal: boolean; readonly stays?: boolean }) => (
  <DropdownMenu modal={modal}>
    <DropdownMenuTrigger>Open</DropdownMenuTrigger>
    <DropdownMenuContent onInteractOutside={(event) => stays && event.preventDefault()}>
      <DropdownMenuItem>Layer</DropdownMenuItem>
    </DropdownMenuContent>
  </DropdownMenu>
);

function ListMenu() {
  const menu = useContextMenuState();
  return (
    <>
      <button type="button" onClick={menu.onContextMenu}>
        Open
      </button>
      <PointMenuView menu={menu}>
        <DropdownMenuItem>Layer</DropdownMenuItem>
      </PointMenuView>
    </>
  );
}

async function openBesideVote(layer: ReactNode) {
  const onVote = vi.fn<() => void>();
  await render(
    <AppProvider storageKey="tap-test">
      {layer}
      <button type="button" className="fixed right-0 bottom-0" onClick={onVote}>
        Vote
      </button>
    </AppProvider>,
  );
  await tap(page.getByText('Open').element());
  const content = page.getByText('Layer').last();
  await expect.element(content).toBeVisible();
  return { content, onVote, vote: page.getByText('Vote').element() };
}

test.each([
  ['menu', <Menu key="" modal />],
  ['menu that leaves the page usable', <Menu key="" modal={false} />],
  ['menu at a point', <ListMenu key="" />],
  [
    'popover',
    <Popover key="">
      <PopoverTrigger>Open</PopoverTrigger>
      <PopoverContent aria-label="Card">Layer</PopoverContent>
    </Popover>,
  ],
  [
    'list of choices',
    <Select key="">
      <SelectTrigger>
        <SelectValue placeholder="Open" />
      </SelectTrigger>
      <SelectContent>
        <SelectItem value="1">Layer</SelectItem>
      </SelectContent>
    </Select>,
  ],
])('a tap beside a %s only closes it', async (_, layer) => {
  const { content, onVote, vote } = await openBesideVote(layer);
  await tap(vote);
  await expect.element(content).not.toBeInTheDocument();
  expect(onVote).not.toHaveBeenCalled();
  await tap(vote);
  await vi.waitFor(() => expect(onVote).toHaveBeenCalledOnce());
});

test('a tap that leaves a menu open reaches the page', async () => {
  const { content, onVote, vote } = await openBesideVote(<Menu modal={false} stays />);
  await tap(vote);
  await vi.waitFor(() => expect(onVote).toHaveBeenCalledOnce());
  await expect.element(content).toBeVisible();
});

test('a drag that begins on the button of a menu scrolls', async () => {
  await render(
    <AppProvider storageKey="tap-test">
      <div data-testid="list" className="h-40 overflow-y-auto">
        <div className="h-400 pt-20">
          <Menu modal />
        </div>
      </div>
    </AppProvider>,
  );
  const { left, top } = page.getByText('Open').element().getBoundingClientRect();
  await touch('touchStart', [left + 5, top + 5]);
  for (let y = 0; y <= 60; y += 10) await touch('touchMove', [left + 5, top + 5 - y]);
  await touch('touchEnd');
  await vi.waitFor(() => expect(page.getByTestId('list').element().scrollTop).toBeGreaterThan(0));
  expect(page.getByText('Layer').elements()).toEqual([]);
});

test('a tap cancels a menu that is still loading', async () => {
  let arrive = () => {};
  const arrived = new Promise<void>((resolve) => (arrive = resolve));
  const Items = lazyPart('elsewhere', () => arrived.then(() => () => <DropdownMenuItem>Layer</DropdownMenuItem>));
  function SlowMenu() {
    const menu = useContextMenuState();
    return (
      <>
        <button type="button" onClick={menu.onContextMenu}>
          Open
        </button>
        <PointMenu menu={menu}>
          <Items />
        </PointMenu>
      </>
    );
  }
  await render(
    <AppProvider storageKey="tap-test">
      <SlowMenu />
      <p className="fixed right-0 bottom-0">Elsewhere</p>
    </AppProvider>,
  );
  const open = page.getByText('Open').element();
  await tap(open);
  await tap(page.getByText('Elsewhere').element());
  arrive();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(page.getByText('Layer').elements()).toEqual([]);
  await tap(open);
  await expect.element(page.getByText('Layer')).toBeVisible();
});
