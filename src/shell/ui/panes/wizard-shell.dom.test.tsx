import { act, useState } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runBackHandlers } from '../../gestures/back-stack.ts';
import { WizardShell, WizardStep, type WizardShellProps } from './wizard-shell.tsx';

let root: Root;
beforeEach(() => {
  root = createRoot(document.createElement('div'));
});
afterEach(() => act(() => root.unmount()));

const draw = (props: Partial<WizardShellProps>) =>
  act(async () =>
    root.render(
      <WizardShell index={0} total={0} stepKey="first" {...props}>
        <Step />
      </WizardShell>,
    ),
  );

function Step() {
  const [count, setCount] = useState(0);
  return (
    <WizardStep glyph="*" title="Step">
      <button onClick={() => setCount(count + 1)}>{count}</button>
    </WizardStep>
  );
}

test.each([
  ['neither handler', [], []],
  ['only onClose', ['close'], ['close', 'close']],
  ['onBack and onClose', ['back', 'close'], ['back', 'close']],
])('with %s, Back on a phone prefers onBack, and Escape calls onClose', async (_, ways, gone) => {
  const went = vi.fn<(way: string) => void>();
  const go = (way: string) => (ways.includes(way) ? () => went(way) : undefined);
  await draw({ onBack: go('back'), onClose: go('close') });
  expect(runBackHandlers()).toBe(true);
  await act(async () => document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true })));
  expect(went.mock.calls.flat()).toEqual(gone);
  expect(document.querySelector('[role=dialog]')).not.toBeNull();
});

test('a new step starts with fresh state, and the progress bar shows its position', async () => {
  await draw({ index: 1, total: 4 });
  const counter = () => document.querySelector('button');
  await act(async () => counter()?.click());
  await draw({ index: 2, total: 4 });
  expect(counter()?.textContent).toBe('1');
  expect(document.querySelector('[role=progressbar]')?.getAttribute('aria-valuenow')).toBe('75');
  await draw({ index: 2, total: 4, stepKey: 'second' });
  expect(counter()?.textContent).toBe('0');
});
