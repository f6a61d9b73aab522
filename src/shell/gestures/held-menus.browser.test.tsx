import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { watchHeldMenus } from './held-menus.ts';

const pointer = (type: string, clientX = 0, pointerType = 'touch') =>
  new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 7, pointerType, clientX });
const click = () => new PointerEvent('click', { bubbles: true, cancelable: true, detail: 1 });
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

let stop: () => void;
beforeAll(() => void (stop = watchHeldMenus()));
afterAll(() => stop());

async function show() {
  const [onMenu, onClick] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const screen = await render(
    <button
      type="button"
      data-held-menu=""
      onClick={onClick}
      onContextMenu={(event) => {
        event.preventDefault();
        onMenu();
      }}
    >
      antennas
    </button>,
  );
  return { onMenu, onClick, row: screen.getByRole('button').element() as HTMLElement };
}

test('a long press opens the menu of a row, and lifting the finger does not click the row', async () => {
  const { onMenu, onClick, row } = await show();
  row.dispatchEvent(pointer('pointerdown'));
  row.dispatchEvent(pointer('pointermove', 5));
  await vi.waitFor(() => expect(onMenu).toHaveBeenCalledOnce());
  row.dispatchEvent(pointer('pointerup'));
  row.dispatchEvent(click());
  expect(onClick).not.toHaveBeenCalled();
  row.dispatchEvent(pointer('pointerdown'));
  row.dispatchEvent(pointer('pointerup'));
  row.click();
  expect(onClick).toHaveBeenCalledOnce();
});

test('a long press also opens the menu if the page was busy until the finger was lifted', async () => {
  const { onMenu, onClick, row } = await show();
  row.dispatchEvent(pointer('pointerdown'));
  const sinceMs = performance.now();
  while (performance.now() - sinceMs < 750);
  row.dispatchEvent(pointer('pointerup'));
  row.dispatchEvent(click());
  await after(100);
  expect([onMenu, onClick].map((heard) => heard.mock.calls.length)).toEqual([1, 0]);
});

test.each([
  ['moves away', pointer('pointermove', 40), 0],
  ['is lifted early', pointer('pointerup'), 0],
  ['triggers the browser’s own context menu', new MouseEvent('contextmenu', { bubbles: true, cancelable: true }), 1],
])('a finger that %s opens no further menu', async (_, event, menus) => {
  const { onMenu, row } = await show();
  row.dispatchEvent(pointer('pointerdown'));
  row.dispatchEvent(event);
  await after(900);
  expect(onMenu).toHaveBeenCalledTimes(menus);
});
