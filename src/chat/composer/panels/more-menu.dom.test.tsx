import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { AppProvider } from '#src/shell/theme/app-provider.tsx';
import { MoreMenu } from './more-menu.tsx';

test('an action that arrives while the menu is open moves no other, and is there the next time', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  const host = document.body.appendChild(document.createElement('div'));
  const root = createRoot(host);
  onTestFinished(() => root.unmount());
  const tile = (id: string) => ({ id, label: id, icon: null, onSelect: () => {} });
  const show = (...ids: string[]) =>
    root.render(
      <AppProvider storageKey="theme">
        <MoreMenu actions={[tile('Upload'), ...ids.map(tile)]} />
      </AppProvider>,
    );
  const press = () =>
    host.querySelector('button')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  const rows = () => [...document.querySelectorAll('[role=menuitem]')].map(({ textContent }) => textContent);

  show('Poll');
  await vi.waitFor(() => expect(host.querySelector('button')).not.toBeNull());
  press();
  await vi.waitFor(() => expect(rows()).toEqual(['Upload', 'Poll']));
  show('Poll', 'Commands');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(rows()).toEqual(['Upload', 'Poll']);
  press();
  await vi.waitFor(() => expect(rows()).toEqual([]));
  press();
  await vi.waitFor(() => expect(rows()).toEqual(['Upload', 'Poll', 'Commands']));
});
