import { createRoot } from 'react-dom/client';
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { NothingToShow } from './nothing-to-show.tsx';

test('a timeline without rows loads ten older pages, then shows a button to load more', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  let pages = 0;
  function Chat() {
    const [loaded, setLoaded] = useState(0);
    const loadOlder = async () => {
      setLoaded(++pages);
      return 30;
    };
    const transport = { messages: [], hasMore: loaded < 13, loadOlder } as unknown as TimelineTransport;
    return <NothingToShow transport={transport} emptyState="No messages yet" />;
  }
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  onTestFinished(() => root.unmount());
  root.render(<Chat />);
  const button = await vi.waitFor(() => {
    const found = document.querySelector('button');
    expect(found?.textContent).toBe('Load more');
    return found!;
  });
  expect(pages).toBe(10);
  button.click();
  await vi.waitFor(() => expect(document.body.textContent).toBe('No messages yet'));
  expect(pages).toBe(13);
});
