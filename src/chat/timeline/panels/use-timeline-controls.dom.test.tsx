import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { useLocation } from '#src/shell/routes/router.tsx';
import type { TimelineHandle } from '#src/chat/timeline/fold/types.ts';
import { useTimelineControls } from './use-timeline-controls.ts';

const loaded = { id: 'loaded' };

function openView(path: string) {
  let controls!: ReturnType<typeof useTimelineControls>;
  let address = '';
  const handle = { scrollToMessage: vi.fn<TimelineHandle['scrollToMessage']>((id) => id === loaded.id) };
  function View({ resetKey }: { readonly resetKey: string }) {
    controls = useTimelineControls({ messages: [], isLoading: true, resetKey });
    controls.timelineRef.current = handle as unknown as TimelineHandle;
    address = useLocation().pathname;
    return null;
  }
  const root = createRoot(document.createElement('div'));
  const show = (resetKey: string) =>
    act(() =>
      root.render(
        <MemoryRouter initialEntries={[path]}>
          <View resetKey={resetKey} />
        </MemoryRouter>,
      ),
    );
  show('first chat');
  return { show, handle, controls: () => controls, address: () => address };
}

test.each([
  ['/c/c0/e1', '/c/c0/e1/m/older'],
  ['/c/c0/e1/t/root', '/c/c0/e1/m/older'],
  ['/settings', '/settings'],
])('a jump from %s to a message that is not loaded leads to %s', async (path, target) => {
  const { controls, address, handle } = openView(path);
  const { jumpToMessage } = controls();
  await act(async () => jumpToMessage(loaded.id));
  expect(address()).toBe(path);
  await act(async () => jumpToMessage('older'));
  expect(address()).toBe(target);
  expect(handle.scrollToMessage).toHaveBeenCalledTimes(2);
  expect(controls().jumpToMessage).toBe(jumpToMessage);
});

test('a late clearMessageFocus removes only its own message from the URL', async () => {
  const { controls, address } = openView('/c/c0/e1/m/first');
  const { clearMessageFocus, jumpToMessage } = controls();
  await act(async () => jumpToMessage('second'));
  await act(async () => clearMessageFocus());
  expect(address()).toBe('/c/c0/e1/m/second');
  await act(async () => controls().clearMessageFocus());
  expect(address()).toBe('/c/c0/e1');
});

test('one message at a time is active, and none after a change of chat', () => {
  const { controls, show } = openView('/c/c0/e1');
  const toggle = (id: string) => {
    act(() => controls().toggleActive(id));
    return controls().activeId;
  };
  expect([toggle('a'), toggle('b'), toggle('b'), toggle('a')]).toEqual(['a', 'b', undefined, 'a']);
  show('second chat');
  expect(controls().activeId).toBeUndefined();
});
