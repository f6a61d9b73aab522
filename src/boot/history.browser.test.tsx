// Overlays and the Back button, with the history of a real browser.
import { useState, type Dispatch, type SetStateAction } from 'react';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import type { Release } from '#src/core/contracts/release.ts';
import { guardCount } from '#src/shell/routes/history-steps.ts';
import type { SettingsOverlay } from '#src/shell/routes/overlays.ts';
import { BrowserRouter, useLocation, useNavigate, type NavigateFunction } from '#src/shell/routes/router.tsx';
import { Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { useSettingsOverlayController } from './use-settings-overlay-controller.ts';
import { watchBack } from './watch-back.ts';

const FIRST = location.pathname + location.search;
const address = () => location.pathname + location.hash;

beforeEach(() => history.pushState(null, '', '/page'));
afterEach(() => history.pushState(null, '', FIRST));

describe('the settings overlay', () => {
  let settings: SettingsOverlay;
  function Settings() {
    settings = useSettingsOverlayController(useLocation(), useNavigate());
    return null;
  }
  const start = () =>
    render(
      <BrowserRouter>
        <Settings />
      </BrowserRouter>,
    );
  const shown = () => [settings.open, settings.section, address()];

  test('opens at a section, switches to another one, and closes with one step back', async () => {
    await start();
    settings.show('theme');
    await expect.poll(shown).toEqual([true, 'theme', '/settings#theme']);
    settings.show('relays');
    await expect.poll(shown).toEqual([true, 'relays', '/settings#relays']);
    history.back();
    await expect.poll(shown).toEqual([false, '', '/page']);
  });

  test.each<[string, () => void, boolean]>([
    ['closed', () => (settings.show(), settings.close()), false],
    ['open', () => (settings.show(), settings.close(), settings.show('last')), true],
  ])('follows the last call while the history is still changing: %s', async (_, wish, open) => {
    await start();
    wish();
    await new Promise((resolve) => setTimeout(resolve, 200));
    await expect.poll(shown).toEqual([open, open ? 'last' : '', open ? '/settings#last' : '/page']);
  });

  test('opens again if show is called while it closes', async () => {
    await start();
    settings.show();
    await expect.poll(shown).toEqual([true, '', '/settings']);
    settings.close();
    settings.show('again');
    await expect.poll(shown).toEqual([true, 'again', '/settings#again']);
  });

  test('changes only the section if the settings are the current page', async () => {
    history.replaceState(null, '', '/settings');
    await start();
    const before = history.length;
    settings.show('profile');
    await expect.poll(shown).toEqual([false, '', '/settings#profile']);
    expect(history.length).toBe(before);
  });
});

describe('the Back button of the browser', () => {
  let stop: Release;
  let open: Dispatch<SetStateAction<readonly string[]>>;
  let navigate: NavigateFunction;
  let names: readonly string[];
  beforeEach(async () => {
    stop = watchBack();
    await render(
      <BrowserRouter>
        <Page />
      </BrowserRouter>,
    );
  });
  afterEach(() => stop());

  function Page() {
    [names, open] = useState<readonly string[]>([]);
    navigate = useNavigate();
    const close = (name: string) => open((all) => all.filter((other) => other !== name));
    return names.map((name) => <Dialog key={name} open onOpenChange={() => close(name)} />);
  }
  const shown = () => [...names, guardCount(), address()];

  test('closes the newest overlay first, and stays on the page', async () => {
    open(['menu', 'dialog']);
    await expect.poll(shown).toEqual(['menu', 'dialog', 2, '/page']);
    history.back();
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    history.back();
    await expect.poll(shown).toEqual([0, '/page']);
  });

  test('needs no second press after an overlay was closed by its own button', async () => {
    open(['menu']);
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    open([]);
    await expect.poll(shown).toEqual([0, '/page']);
  });

  test('returns from a page that an overlay has opened, and Forward leads there again', async () => {
    open(['menu']);
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    void navigate('/next');
    open([]);
    await expect.poll(address).toBe('/next');
    history.back();
    await expect.poll(shown).toEqual([0, '/page']);
    history.forward();
    await expect.poll(address).toBe('/next');
  });

  test('closes a dialog and keeps the address that was replaced beneath it', async () => {
    void navigate('/thread');
    open(['dialog']);
    await expect.poll(guardCount).toBe(1);
    void navigate('/other', { replace: true });
    await expect.poll(() => [guardCount(), address()]).toEqual([1, '/other']);
    history.back();
    await expect.poll(() => [...names, address()]).toEqual(['/other']);
    history.back();
    await expect.poll(shown).toEqual([0, '/page']);
  });

  test('does not undo a navigation that follows right after an overlay was closed', async () => {
    open(['menu']);
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    open([]);
    await new Promise((resolve) => setTimeout(resolve));
    void navigate('/next');
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(address()).toBe('/next');
  });
});
