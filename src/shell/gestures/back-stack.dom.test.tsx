import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { countGuarded, runBackHandlers, runGuardedHandlers, useAndroidBack } from './back-stack.ts';

interface ProbeProps {
  readonly onBack: (name: string) => boolean;
  readonly overlay?: boolean;
}

function Probe({ onBack, overlay = false }: ProbeProps) {
  useAndroidBack(() => onBack('overlay'), overlay, 'overlay');
  useAndroidBack(() => onBack('older screen'));
  useAndroidBack(() => onBack('newer screen'));
  return null;
}

test('runBackHandlers calls overlays before screens, newest first, and skips one that throws', () => {
  const root = createRoot(document.createElement('div'));
  const onBack = vi.fn<(name: string) => boolean>();
  const asked = () => onBack.mock.calls.splice(0).flat();
  vi.spyOn(console, 'error').mockReturnValue();
  act(() => root.render(<Probe overlay onBack={onBack} />));

  expect([runBackHandlers(), asked()]).toEqual([false, ['overlay', 'newer screen', 'older screen']]);
  onBack.mockImplementation((name) => {
    if (name === 'overlay') throw new Error('broken');
    return true;
  });
  expect([runBackHandlers(), asked()]).toEqual([true, ['overlay', 'newer screen']]);

  expect([countGuarded(), runGuardedHandlers(), asked()]).toEqual([1, false, ['overlay']]);
  act(() => root.render(<Probe onBack={onBack} />));
  expect([countGuarded(), runBackHandlers(), asked()]).toEqual([0, true, ['newer screen']]);
  act(() => root.unmount());
  expect(runBackHandlers()).toBe(false);
});
