import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { EarlyButton } from './early-button.tsx';
import { loadPageWave } from './page-wave.ts';

test('a click on EarlyButton is passed to the real button once its code has loaded', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no `act` environment: all updates happen by themselves
  const onClick = vi.fn<() => void>();
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  onTestFinished(() => {
    root.unmount();
    host.remove();
    vi.unstubAllGlobals();
  });
  root.render(
    <EarlyButton label="Attach" icon="+" className="">
      <button type="button" onClick={onClick}>
        Real
      </button>
    </EarlyButton>,
  );
  await vi.waitFor(() => expect(host.textContent).toBe('+'));
  const early = host.querySelector('button');
  early?.focus();
  early?.click();
  onTestFinished(loadPageWave());
  await vi.waitFor(() => expect(host.textContent).toBe('Real'));
  await vi.waitFor(() => expect(onClick).toHaveBeenCalledOnce());
  expect(document.activeElement?.textContent).toBe('Real');
});
