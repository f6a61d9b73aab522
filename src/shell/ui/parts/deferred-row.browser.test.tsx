import { useRef } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { DeferredRow } from './deferred-row.tsx';

function List() {
  const scroller = useRef<HTMLDivElement>(null);
  return (
    <div ref={scroller} data-testid="list" style={{ height: 100, overflow: 'auto' }}>
      {[0, 1, 2, 3].map((row) => (
        <DeferredRow key={row} active minHeight={250} rootRef={scroller}>
          <p style={{ height: 250, margin: 0 }}>row {row}</p>
        </DeferredRow>
      ))}
    </div>
  );
}

test('rows are rendered shortly before they scroll into view, and stay rendered', async () => {
  const screen = await render(<List />);
  const list = screen.getByTestId('list').element();
  await expect.poll(() => list.textContent).toBe('row 0row 1');
  list.scrollTop = 300;
  await expect.poll(() => list.textContent).toBe('row 0row 1row 2');
  list.scrollTop = 0;
  expect(list.textContent).toBe('row 0row 1row 2');
});
