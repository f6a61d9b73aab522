import type { ComponentType } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { EarlyButton } from './early-button.tsx';
import { lazyPart } from './lazy-part.tsx';

// Nothing loads the wave of the page here, so only the press can load the part.
test.each<[string, () => void, number]>([
  ['is passed to the real button once its code has loaded', () => {}, 1],
  [
    'is forgotten if the user presses a key meanwhile',
    () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })),
    0,
  ],
])('a click on EarlyButton %s', async (_, meanwhile, clicks) => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no `act` environment: all updates happen by themselves
  const onClick = vi.fn<() => void>();
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
    vi.unstubAllGlobals();
  });
  let arrive: (part: ComponentType) => void = () => {};
  const Real = lazyPart('elsewhere', () => new Promise<ComponentType>((resolve) => (arrive = resolve)));
  root.render(
    <EarlyButton label="Attach" icon="+" className="">
      <Real />
    </EarlyButton>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe('+'));
  const early = host.querySelector('button');
  early?.focus();
  early?.click();
  // Another button replaces the pressed one while the code is loading.
  await vi.waitFor(() => expect(early?.isConnected).toBe(false));
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('+'));
  meanwhile();
  arrive(() => (
    <button type="button" onClick={onClick}>
      Real
    </button>
  ));
  await vi.waitFor(() => expect(document.activeElement?.outerHTML).toBe('<button type="button">Real</button>'));
  expect(onClick).toHaveBeenCalledTimes(clicks);
});
