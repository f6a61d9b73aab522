import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useAnswering } from './use-answering.ts';

test('a voice message goes to the conversation where it was recorded, even if another is open', async () => {
  const sendTo = vi.fn<(id: string, text: string) => Promise<void>>().mockResolvedValue(undefined);
  const scrollDown = vi.fn<() => void>();
  let send!: ReturnType<typeof useAnswering>['send'];
  function Column({ id }: { readonly id: string }) {
    const options = { initialReply: undefined, onSend: scrollDown, onSent: () => {} };
    ({ send } = useAnswering({ id, ...options, send: (text) => sendTo(id, text) }));
    return null;
  }
  const root = createRoot(document.createElement('div'));
  act(() => root.render(<Column id="first" />));
  const sendVoice = send;
  act(() => root.render(<Column id="second" />));
  await act(() => sendVoice('a voice message', []));
  expect(scrollDown).not.toHaveBeenCalled();
  await act(() => send('a text', []));
  expect(scrollDown).toHaveBeenCalledOnce();
  expect(sendTo.mock.calls).toEqual([
    ['first', 'a voice message'],
    ['second', 'a text'],
  ]);
  act(() => root.unmount());
});
