import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { useToastSwipe } from './toast-swipe.ts';

function Card({ onDismiss, onClick }: { readonly onDismiss: () => void; readonly onClick: () => void }) {
  return (
    <div {...useToastSwipe(onDismiss)}>
      <button type="button" onClick={onClick}>
        Retry
      </button>
    </div>
  );
}

test.each([
  ['29 px to the right', [29, 0], 0, 0],
  ['30 px to the right', [30, 0], 1, 0],
  ['30 px to the left', [-30, 0], 1, 0],
  ['30 px up', [0, -30], 1, 0],
  ['80 px down', [10, 80], 0, 1],
  ['9 px to the right', [9, 0], 0, 1],
] as const)('useToastSwipe for a swipe of %s', async (_, [x, y], dismissals, clicks) => {
  const [onDismiss, onClick] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const screen = await render(<Card {...{ onDismiss, onClick }} />);
  const button = screen.getByRole('button').element() as HTMLElement;
  const card = button.parentElement as HTMLElement;
  card.setPointerCapture = () => {}; // Pointer capture fails for synthetic events.
  for (const [type, share] of [
    ['pointerdown', 0],
    ['pointermove', 0.8],
    ['pointermove', 1],
    ['pointerup', 1],
  ] as const) {
    const point = { clientX: 50 + x * share, clientY: 50 + y * share };
    button.dispatchEvent(new PointerEvent(type, { bubbles: true, cancelable: true, pointerType: 'touch', ...point }));
  }
  button.click();
  expect([onDismiss.mock.calls.length, onClick.mock.calls.length]).toEqual([dismissals, clicks]);
  expect(card.style.getPropertyValue('--toast-swipe-x') !== '').toBe(dismissals > 0);
});
