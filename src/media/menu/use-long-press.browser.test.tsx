import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useLongPress } from './use-long-press.ts';

const pointer = (type: string, x = 0, pointerType = 'touch') =>
  new PointerEvent(type, { bubbles: true, cancelable: true, pointerId: 7, pointerType, clientX: x });
const after = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

async function showButton() {
  const [onLongPress, onClick] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const Button = () => (
    <button type="button" {...useLongPress(onLongPress, { allowInteractive: true })} onClick={onClick}>
      press
    </button>
  );
  const screen = await render(<Button />);
  const button = screen.getByRole('button').element() as HTMLElement;
  return { button, onLongPress, onClick };
}

test('a finger that stays is heard once, and the click that ends it is not', async () => {
  const { button, onLongPress, onClick } = await showButton();
  button.dispatchEvent(pointer('pointerdown'));
  button.dispatchEvent(pointer('pointermove', 16));
  await vi.waitFor(() => expect(onLongPress).toHaveBeenCalledOnce());
  button.dispatchEvent(pointer('pointerup'));
  button.click();
  expect(onClick).not.toHaveBeenCalled();
  button.click();
  expect(onClick).toHaveBeenCalledOnce();
});

test('a link in what was pressed answers the next tap, although the press was followed by no click', async () => {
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
  button.click();
  expect(onClick).toHaveBeenCalledOnce();
});

test.each([
  ['moves away', () => [pointer('pointerdown'), pointer('pointermove', 17)]],
  ['leaves early', () => [pointer('pointerdown'), pointer('pointerup')]],
  ['is a mouse', () => [pointer('pointerdown', 0, 'mouse')]],
])('what %s presses nothing long', async (_, events) => {
  const { button, onLongPress } = await showButton();
  for (const event of events()) button.dispatchEvent(event);
  await after(500);
  expect(onLongPress).not.toHaveBeenCalled();
});
