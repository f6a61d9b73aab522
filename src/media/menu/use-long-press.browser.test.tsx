import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useLongPress } from './use-long-press.ts';

const pointer = (type: string, x = 0, pointerType = 'touch') =>
  new PointerEvent(type, { bubbles: true, cancelable: true, pointerId: 7, pointerType, clientX: x });
const click = () => new PointerEvent('click', { bubbles: true, cancelable: true, detail: 1 });
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

test('a long press runs its action, and the click at its end triggers no button', async () => {
  const [onOpened, onClick] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const Message = () => {
    const [isOpen, setIsOpen] = useState(false);
    return (
      <>
        <button type="button" {...useLongPress(() => setIsOpen(true), { allowInteractive: true })} onClick={onClick}>
          press
        </button>
        {isOpen && (
          <button type="button" onClick={onOpened}>
            delete
          </button>
        )}
      </>
    );
  };
  const screen = await render(<Message />);
  const button = screen.getByRole('button', { name: 'press' }).element();
  for (const target of ['delete', 'press']) {
    button.dispatchEvent(pointer('pointerdown'));
    button.dispatchEvent(pointer('pointermove', 16));
    await expect.element(screen.getByRole('button', { name: 'delete' })).toBeVisible();
    await after(500);
    button.dispatchEvent(pointer('pointerup'));
    screen.getByRole('button', { name: target }).element().dispatchEvent(click());
  }
  expect([onClick, onOpened].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  button.dispatchEvent(click());
  expect(onClick).toHaveBeenCalledOnce();
});

test('a long press without a click does not suppress the next tap', async () => {
  const [onLongPress, onClick] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const Message = () => (
    <div {...useLongPress(onLongPress)}>
      <button type="button" onClick={onClick}>
        link
      </button>
    </div>
  );
  const button = (await render(<Message />)).getByRole('button').element() as HTMLElement;
  button.parentElement?.dispatchEvent(pointer('pointerdown'));
  await vi.waitFor(() => expect(onLongPress).toHaveBeenCalledOnce());
  button.parentElement?.dispatchEvent(pointer('pointerup'));
  button.dispatchEvent(pointer('pointerdown'));
  button.dispatchEvent(click());
  expect(onClick).toHaveBeenCalledOnce();
});

test.each([
  ['a finger that moves', () => [pointer('pointerdown'), pointer('pointermove', 17)]],
  ['a finger that is lifted early', () => [pointer('pointerdown'), pointer('pointerup')]],
  ['a mouse', () => [pointer('pointerdown', 0, 'mouse')]],
])('%s triggers no long press', async (_, events) => {
  const onLongPress = vi.fn<() => void>();
  const Message = () => <div {...useLongPress(onLongPress)}>press</div>;
  const element = (await render(<Message />)).getByText('press').element();
  for (const event of events()) element.dispatchEvent(event);
  await after(500);
  expect(onLongPress).not.toHaveBeenCalled();
});
