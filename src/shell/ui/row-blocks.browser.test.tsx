import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { RowBlocks } from './row-blocks.tsx';

const ROWS = Array.from({ length: 1_000 }, (_, index) => `row ${index}`);

test('RowBlocks renders only the rows near the visible area and the focused row', async () => {
  const screen = await render(
    <div data-testid="list" className="overflow-y-auto" style={{ height: 200, overflowY: 'auto' }}>
      <style>{'ul { margin: 0 }'}</style>
      <RowBlocks items={ROWS} rowHeight="20px">
        {(row) => (
          <li key={row} style={{ height: 20 }}>
            <button type="button">{row}</button>
          </li>
        )}
      </RowBlocks>
    </div>,
  );
  const list = screen.getByTestId('list').element();
  const shown = () => [...list.querySelectorAll('button')].map(({ textContent }) => textContent);
  await expect.poll(shown).toContain('row 29');
  expect(list.scrollHeight).toBe(20_000);
  expect(shown().length).toBeLessThan(60);

  list.querySelector<HTMLElement>('li:nth-child(3) button')?.focus();
  list.scrollTop = 10_000;
  await expect.poll(shown).toContain('row 500');
  await expect.poll(shown).not.toContain('row 20');
  expect(shown()).toContain('row 2');
  expect(document.activeElement?.textContent).toBe('row 2');
});

test('RowBlocks keeps the height of rows that it unmounts, even if they are higher than expected', async () => {
  const screen = await render(
    <div data-testid="list" className="overflow-y-auto" style={{ height: 200, overflowY: 'auto' }}>
      <style>{'ul { margin: 0 }'}</style>
      <RowBlocks items={ROWS.slice(0, 200)} rowHeight="20px">
        {(row) => (
          <li key={row} style={{ height: 30 }}>
            {row}
          </li>
        )}
      </RowBlocks>
    </div>,
  );
  const list = screen.getByTestId('list').element();
  await expect.poll(() => list.textContent).toContain('row 29');
  list.scrollTop = 2_000;
  const first = list.querySelector('ul')!;
  await expect.poll(() => first.childElementCount).toBe(0);
  expect(first.offsetHeight).toBe(300);
});
