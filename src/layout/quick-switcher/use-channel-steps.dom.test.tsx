import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { useChannelSteps } from './use-channel-steps.ts';

test.each([
  ['the message box', '', [['antennas']]],
  ['a text field in a dialog', 'dialog', []],
  ['a text field in an alert', 'alertdialog', []],
])('Alt with an arrow key in %s', async (_, role, opened) => {
  const open = vi.fn<(id: string) => void>();
  const Steps = () => {
    useChannelSteps(['chat', 'antennas'], 'chat', open);
    return null;
  };
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Steps />));
  document.body.innerHTML = `<div role="${role}"><textarea></textarea></div>`;
  const press = new KeyboardEvent('keydown', { key: 'ArrowDown', altKey: true, bubbles: true });
  document.querySelector('textarea')?.dispatchEvent(press);
  expect(open.mock.calls).toEqual(opened);
  await act(async () => root.unmount());
});
