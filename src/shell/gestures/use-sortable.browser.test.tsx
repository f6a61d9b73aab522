import { useState } from 'react';
import { createPortal } from 'react-dom';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useSortable } from './use-sortable.ts';

const onPress = vi.fn<(letter: string) => void>();

function Letters() {
  const [letters, setLetters] = useState(['a', 'b', 'c', 'd']);
  const { itemProps } = useSortable(letters, setLetters);
  return (
    <div role="list" style={{ display: 'flex', gap: 10 }}>
      {letters.map((letter, index) => (
        <div key={letter} role="listitem" {...itemProps(index)}>
          <button style={{ width: 40, height: 40 }} onClick={() => onPress(letter)}>
            {letter}
          </button>
          {letter === 'a' && createPortal(<button onClick={() => onPress('card')}>card</button>, document.body)}
        </div>
      ))}
    </div>
  );
}
const order = () => page.getByRole('list').element().textContent;

/** Simulates the events of pressing an item, moving by a distance in pixels and releasing. */
async function drag(name: string, byPx: number, last: 'pointerup' | 'pointercancel' = 'pointerup') {
  const element = page.getByRole('button', { name, exact: true }).element();
  const { left, top } = element.getBoundingClientRect();
  const at = (px: number) => ({ bubbles: true, clientX: left + 20 + px, clientY: top + 20, pointerType: 'mouse' });
  element.dispatchEvent(new PointerEvent('pointerdown', at(0)));
  for (const part of [0.5, 1]) element.dispatchEvent(new PointerEvent('pointermove', at(byPx * part)));
  element.dispatchEvent(new PointerEvent(last, at(byPx)));
  if (last === 'pointerup') element.dispatchEvent(new MouseEvent('click', at(byPx)));
  await new Promise((resolve) => setTimeout(resolve));
}

test('items can be moved by pointer and arrow keys, and a press without a move stays a click', async () => {
  await render(<Letters />);
  await drag('a', 4);
  expect(onPress.mock.calls).toEqual([['a']]);
  await drag('a', 105);
  expect(order()).toBe('bcad');
  await drag('d', -500);
  expect(order()).toBe('dbca');
  await drag('d', 60, 'pointercancel');
  expect(order()).toBe('dbca');
  expect(onPress).toHaveBeenCalledTimes(1);

  await page.getByRole('button', { name: 'c', exact: true }).click();
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}{ArrowLeft}');
  expect(order()).toBe('cdba');
  expect(onPress).toHaveBeenCalledTimes(2);

  // Content opened from an item is elsewhere in the DOM.
  await drag('card', 105);
  expect(onPress).toHaveBeenLastCalledWith('card');
  page.getByRole('button', { name: 'card' }).element().focus();
  await userEvent.keyboard('{ArrowLeft}');
  expect(order()).toBe('cdba');
});
