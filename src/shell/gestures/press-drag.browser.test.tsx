import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { PressDragOptions } from './press-drag.ts';
import { usePressDrag } from './use-press-drag.ts';

const calls = {
  onPickup: vi.fn<PressDragOptions<string>['onPickup']>(),
  onAim: vi.fn<PressDragOptions<string>['onAim']>(),
  onDrop: vi.fn<PressDragOptions<string>['onDrop']>(),
  onAbort: vi.fn<PressDragOptions<string>['onAbort']>(),
};
const clicked = vi.fn<(row: string) => void>();
const menuAsked = vi.fn<(event: Event) => void>((event) => event.preventDefault());

function List(options: Partial<PressDragOptions<string>>) {
  const drag = usePressDrag<string>({ ...calls, ...options });
  return (
    <div ref={drag.attachContainer} style={{ height: 200, width: 200, overflow: 'auto' }}>
      <button type="button" onClick={() => drag.arm('row')}>
        Move
      </button>
      <button
        type="button"
        style={{ display: 'block', height: 1_000 }}
        data-dragged={drag.dragging}
        onPointerDown={drag.begin('row')}
        onClick={() => drag.shouldSuppressClick() || clicked('row')}
        onContextMenu={(event) => menuAsked(event.nativeEvent)}
      >
        row
      </button>
    </div>
  );
}

async function showList(options: Partial<PressDragOptions<string>> = {}) {
  const screen = await render(<List {...options} />);
  const row = screen.getByText('row').element() as HTMLElement;
  let timeMs = 0;
  const send = (type: string, pointerType: string, clientX = 50, clientY = 100) => {
    const where = { pointerId: 7, pointerType, clientX, clientY };
    const event = new PointerEvent(type, { bubbles: true, cancelable: true, ...where });
    // Fixed time stamps make the finger's speed the same on every machine.
    row.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: (timeMs += 8) }));
  };
  return { screen, row, send, list: row.parentElement as HTMLElement };
}
const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

afterEach(() => {
  vi.clearAllMocks();
  vi.useRealTimers();
});

test('moving the mouse drags a row, and dropping it triggers no click', async () => {
  const { row, send } = await showList();
  send('pointerdown', 'mouse');
  send('pointermove', 'mouse', 54);
  expect(calls.onPickup).not.toHaveBeenCalled();
  send('pointermove', 'mouse', 56);
  send('pointermove', 'mouse', 90);
  expect([calls.onPickup.mock.calls, calls.onAim.mock.calls]).toEqual([[['row', 56, 100]], [['row', 90, 100]]]);
  await expect.element(row).toHaveAttribute('data-dragged', 'true');
  send('pointerup', 'mouse', 90);
  row.click();
  expect([calls.onDrop.mock.calls, clicked.mock.calls]).toEqual([[['row']], []]);
  await expect.element(row).toHaveAttribute('data-dragged', 'false');
});

test('Escape cancels a drag, and releasing the mouse afterwards triggers no click', async () => {
  const { row, send } = await showList();
  send('pointerdown', 'mouse');
  send('pointermove', 'mouse', 90);
  row.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(calls.onAbort).toHaveBeenCalledOnce();
  send('pointerup', 'mouse', 90);
  row.click();
  expect([calls.onDrop.mock.calls, clicked.mock.calls]).toEqual([[], []]);
});

test('a long press picks up a row, and lifting the finger without a move cancels the drag', async () => {
  const { send } = await showList();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  send('pointerdown', 'touch');
  vi.advanceTimersByTime(250);
  expect(calls.onPickup).not.toHaveBeenCalled();
  vi.advanceTimersByTime(120);
  expect(calls.onPickup).toHaveBeenCalledOnce();
  send('pointerup', 'touch');
  expect([calls.onAbort.mock.calls.length, calls.onDrop.mock.calls.length]).toEqual([1, 0]);
});

test('a moving finger scrolls the list, which keeps scrolling until it is touched', async () => {
  const { row, send, list } = await showList();
  send('pointerdown', 'touch', 50, 150);
  for (let y = 138; y >= 90; y -= 12) send('pointermove', 'touch', 50, y);
  const atRelease = list.scrollTop;
  expect(atRelease).toBe(48);
  send('pointerup', 'touch', 50, 90);
  await vi.waitFor(() => expect(list.scrollTop).toBeGreaterThan(atRelease + 40));
  send('pointerdown', 'touch', 50, 90);
  send('pointerup', 'touch', 50, 90);
  const stopped = list.scrollTop;
  row.click();
  await wait(60);
  expect([list.scrollTop, clicked.mock.calls.length, calls.onPickup.mock.calls.length]).toEqual([stopped, 0, 0]);
});

test('with heldTouchOpensMenu, a long press opens the menu, and a move starts the drag', async () => {
  const { send } = await showList({ heldTouchOpensMenu: true });
  send('pointerdown', 'touch');
  await vi.waitFor(() => expect(menuAsked).toHaveBeenCalledOnce());
  send('pointermove', 'touch', 55);
  expect(calls.onPickup).not.toHaveBeenCalled();
  send('pointermove', 'touch', 58);
  expect(calls.onPickup).toHaveBeenCalledOnce();
  send('pointercancel', 'touch');
  expect(calls.onAbort).toHaveBeenCalledOnce();
});

test('with touchHold "menu", touches drag only an armed row, until something else is pressed', async () => {
  const { screen, send } = await showList({ touchHold: 'menu' });
  const move = screen.getByRole('button', { name: 'Move' });
  const tryToDrag = () => {
    send('pointerdown', 'touch');
    send('pointermove', 'touch', 70);
    send('pointerup', 'touch', 70);
    return calls.onDrop.mock.calls.length;
  };
  expect(tryToDrag()).toBe(0);
  await move.click();
  expect([tryToDrag(), tryToDrag()]).toEqual([1, 1]);
  await move.click();
  document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  expect(tryToDrag()).toBe(1);
});
