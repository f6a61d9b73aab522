import { act, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useLocation } from '#src/shell/routes/router.tsx';
import { useMessageFocus, type MessageFocusOptions } from './use-message-focus.ts';

const CHANNEL = '/c/c1/h1';
const PAGES = 12;

interface Visit extends Pick<MessageFocusOptions, 'messageId' | 'scope'> {
  readonly path: string;
  /** How often scrolling fails before it succeeds. */
  readonly misses?: number;
}

let root: Root | undefined;
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  act(() => root?.unmount());
  vi.useRealTimers();
});

/**
 * Renders a conversation with one message per page. Messages are named by how many pages back they are; "m0" is there
 * from the start.
 */
async function visit({ messageId, misses = 0, path, scope }: Visit) {
  let shown = '';
  let loaded = 0;
  let address = '';
  const scrollTo = vi.fn<MessageFocusOptions['scrollTo']>((id) => {
    if (scrollTo.mock.calls.length <= misses) return false;
    shown = id;
    return true;
  });
  function Conversation() {
    const { hash, pathname, search } = useLocation();
    address = pathname + search + hash;
    const [pages, setPages] = useState(1);
    const messages = Array.from({ length: pages }, (_, back) => ({ id: `m${back}` }));
    const loadOlder = async () => {
      loaded++;
      // Some transports update their messages only after the promise has resolved.
      setTimeout(() => setPages((count) => count + 1));
    };
    useMessageFocus({ messages, isLoading: false, hasMore: pages < PAGES, loadOlder, scrollTo, scope, messageId });
    return null;
  }
  root = createRoot(document.createElement('div'));
  await act(async () =>
    root?.render(
      <MemoryRouter initialEntries={[path]}>
        <Conversation />
      </MemoryRouter>,
    ),
  );
  for (let frame = 0; frame < 30; frame++) await act(() => vi.advanceTimersByTimeAsync(16));
  return { shown, loaded, address };
}

test.each<[string, Visit, { shown: string; loaded: number; address: string }]>([
  [
    'a loaded message in the URL is shown',
    { path: `${CHANNEL}/m/m0` },
    { shown: 'm0', loaded: 0, address: `${CHANNEL}/m/m0` },
  ],
  [
    'a message passed as messageId is shown',
    { path: CHANNEL, messageId: 'm0' },
    { shown: 'm0', loaded: 0, address: CHANNEL },
  ],
  [
    'older pages load until the message is found',
    { path: `${CHANNEL}/m/m8` },
    { shown: 'm8', loaded: 8, address: `${CHANNEL}/m/m8` },
  ],
  [
    'a message too far back is removed from the URL',
    { path: `${CHANNEL}/m/m9?x=1#end` },
    { shown: '', loaded: 8, address: `${CHANNEL}?x=1#end` },
  ],
  [
    'a row that renders after a few frames is shown',
    { path: `${CHANNEL}/m/m0`, misses: 4 },
    { shown: 'm0', loaded: 0, address: `${CHANNEL}/m/m0` },
  ],
  [
    'a message whose row does not render is removed from the URL',
    { path: `${CHANNEL}/m/m0`, misses: 5 },
    { shown: '', loaded: 0, address: CHANNEL },
  ],
  [
    'the timeline ignores a message of a thread',
    { path: `${CHANNEL}/t/t1/m/m0` },
    { shown: '', loaded: 0, address: `${CHANNEL}/t/t1/m/m0` },
  ],
  [
    'the thread shows a message of the thread',
    { path: `${CHANNEL}/t/t1/m/m0`, scope: 'thread' },
    { shown: 'm0', loaded: 0, address: `${CHANNEL}/t/t1/m/m0` },
  ],
  [
    'the thread ignores a message of the timeline',
    { path: `${CHANNEL}/m/m0`, scope: 'thread' },
    { shown: '', loaded: 0, address: `${CHANNEL}/m/m0` },
  ],
])('useMessageFocus: %s', async (_, options, outcome) => expect(await visit(options)).toEqual(outcome));
