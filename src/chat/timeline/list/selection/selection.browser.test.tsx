import '#src/styles/styles.css';
import { useContext, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { loadPageWave } from '#src/shell/ui/parts/page-wave.ts';
import type { ReplyTarget } from '#src/chat/timeline/fold/types.ts';
import { EVENT_ID, SELECTABLE_MESSAGE } from '../../dom-attributes.ts';
import { ChoosingGestures } from './choosing-gestures.ts';
import { MessageSelectionContext } from './message-selection.ts';
import { QuoteSelectionArea } from './quote-selection-area.tsx';

const targetOf = (id: string): ReplyTarget => ({ id, kind: 9, pubkey: 'p', created_at: 1, content: '', tags: [] });

test('selecting a part of a message shows a button that quotes it in a reply', async () => {
  const onReply = vi.fn<(target: ReplyTarget) => void>();
  const onRowClick = vi.fn<() => void>();
  await render(
    <>
      <div role="presentation" style={{ padding: 80 }} onClick={onRowClick}>
        <QuoteSelectionArea event={targetOf('m1')} onReply={onReply}>
          <p>Tonight at nine</p>
        </QuoteSelectionArea>
      </div>
      <QuoteSelectionArea event={targetOf('m2')}>
        <p>Read only</p>
      </QuoteSelectionArea>
    </>,
  );
  loadPageWave();
  const button = page.getByRole('button', { name: 'Quote' });
  const select = (text: string, from: number, to: number) => {
    const node = page.getByText(text).element().firstChild as Node;
    getSelection()?.setBaseAndExtent(node, from, node, to);
  };
  select('Tonight at nine', 0, 7);
  await expect.element(button).toBeVisible(); // Only from now on, presses of the mouse are noticed.
  select('Read only', 0, 4);
  await expect.element(button).not.toBeInTheDocument();
  document.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'mouse', button: 0 }));
  select('Tonight at nine', 8, 15);
  await new Promise((resolve) => setTimeout(resolve, 50));
  await expect.element(button).not.toBeInTheDocument(); // the mouse button is still down
  document.dispatchEvent(new PointerEvent('pointerup', { pointerType: 'mouse' }));
  await button.click();
  expect(onReply).toHaveBeenCalledExactlyOnceWith({
    ...targetOf('m1'),
    replyQuote: { text: 'at nine', start: 8, end: 15 },
  });
  expect(onRowClick).not.toHaveBeenCalled();
  expect(getSelection()?.isCollapsed).toBe(true);
  await expect.element(button).not.toBeInTheDocument();
});

function Row({ id }: { readonly id: string }) {
  const { selected, label } = useContext(MessageSelectionContext);
  return (
    <div {...{ [EVENT_ID]: id, [SELECTABLE_MESSAGE]: '' }} style={{ height: 50, touchAction: 'none' }}>
      <input
        type="checkbox"
        aria-label={`${label} ${id}`}
        checked={selected.has(id)}
        readOnly
        onKeyDown={(event) => {
          if (event.key !== 'Enter') return;
          event.preventDefault();
          event.currentTarget.click();
        }}
      />
      {id}
    </div>
  );
}

test('messages are selected by clicking, by dragging across them or by keyboard', async () => {
  function List() {
    const [selected, setSelected] = useState<ReadonlySet<string>>(new Set());
    return (
      <div style={{ height: 200, overflow: 'auto' }}>
        <ChoosingGestures selected={selected} onChange={setSelected} />
        <MessageSelectionContext value={{ active: true, selected, label: 'Select' }}>
          {'abcdefghijklmnop'.split('').map((id) => (
            <Row key={id} id={id} />
          ))}
        </MessageSelectionContext>
      </div>
    );
  }
  await render(<List />);
  const chosen = () =>
    page
      .getByRole('checkbox', { checked: true })
      .elements()
      .map((box) => box.getAttribute('aria-label')?.at(-1))
      .join('');
  const row = (id: string) => page.getByText(id, { exact: true });
  await row('b').click();
  await expect.poll(chosen).toBe('b');
  await userEvent.dragAndDrop(row('a'), row('c'));
  await expect.poll(chosen).toBe('abc');
  await userEvent.dragAndDrop(row('c'), row('b'));
  await expect.poll(chosen).toBe('a');
  page.getByRole('checkbox', { name: 'Select b' }).element().focus();
  await userEvent.keyboard('{Enter}');
  await expect.poll(chosen).toBe('ab');
});
