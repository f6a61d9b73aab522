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

describe('the settings over a page', () => {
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

  test('open at a section, change to another, and close by one step back', async () => {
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
  ])('the last wish counts while the history is still moving: %s', async (_, wish, open) => {
    await start();
    wish();
    await new Promise((resolve) => setTimeout(resolve, 200));
    await expect.poll(shown).toEqual([open, open ? 'last' : '', open ? '/settings#last' : '/page']);
  });

  test('a wish to open again while they close', async () => {
    await start();
    settings.show();
    await expect.poll(shown).toEqual([true, '', '/settings']);
    settings.close();
    settings.show('again');
    await expect.poll(shown).toEqual([true, 'again', '/settings#again']);
  });

  test('the settings as a page of their own only change their section', async () => {
    history.replaceState(null, '', '/settings');
    await start();
    const before = history.length;
    settings.show('profile');
    await expect.poll(shown).toEqual([false, '', '/settings#profile']);
    expect(history.length).toBe(before);
  });
});

describe('Back in a browser', () => {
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

  test('closes what is open, the newest first, and the page stays', async () => {
    open(['menu', 'dialog']);
    await expect.poll(shown).toEqual(['menu', 'dialog', 2, '/page']);
    history.back();
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    history.back();
    await expect.poll(shown).toEqual([0, '/page']);
  });

  test('needs no second press after something was closed by its own button', async () => {
    open(['menu']);
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    open([]);
    await expect.poll(shown).toEqual([0, '/page']);
  });

  test('leads to the page before, and forward again, when what was open led on', async () => {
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

  test('finds the page in its place when its address was replaced beneath a dialog', async () => {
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

  test('a press that closes something and leads on at once ends at the new page', async () => {
    open(['menu']);
    await expect.poll(shown).toEqual(['menu', 1, '/page']);
    open([]);
    await new Promise((resolve) => setTimeout(resolve));
    void navigate('/next');
    await new Promise((resolve) => setTimeout(resolve, 100));
    expect(address()).toBe('/next');
  });
});
