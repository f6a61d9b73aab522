import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { presentToasts, type Toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from './use-run.ts';

test('useRun returns the error of a failed action, or shows a toast if the dialog was closed', async () => {
  const toasts: Toast[] = [];
  const stopListening = presentToasts({ show: (toast) => void toasts.push(toast), dismiss: () => {} });
  let refuse!: (reason: Error) => void;
  const sign = () => new Promise<void>((_, reject) => void (refuse = reject));
  const node = document.createElement('div');
  const root = createRoot(node);
  function Dialog() {
    const { error, run } = useRun("Couldn't ban.");
    return <button onClick={() => void run(sign)}>{error ?? 'Ban'}</button>;
  }
  const press = () => act(() => node.querySelector('button')!.click());

  act(() => root.render(<Dialog key="open" />));
  press();
  await act(async () => refuse(new Error('Signer timed out')));
  expect(node.textContent).toBe('Signer timed out');
  expect(toasts).toEqual([]);

  act(() => root.render(<Dialog key="closed" />));
  press();
  act(() => root.unmount());
  await act(async () => refuse(new Error('Signer timed out')));
  expect(toasts).toMatchObject([{ title: "Couldn't ban.", description: 'Signer timed out' }]);
  stopListening();
});
