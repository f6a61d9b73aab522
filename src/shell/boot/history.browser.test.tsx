// What opens over a page and what Back does, with the history of a real browser.
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import type { Release } from '#src/core/contracts/release.ts';
import { pushBackGuard } from '#src/shell/gestures/back-stack.ts';
import type { SettingsOverlay } from '#src/shell/routes/overlays.ts';
import { BrowserRouter, useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { useSettingsOverlayController } from './use-settings-overlay-controller.ts';
import { watchBack } from './watch-back.ts';

const FIRST = location.pathname + location.search;
const address = () => location.pathname + location.hash;
const guard = () => (history.state as { sarvikBackGuard?: string } | null)?.sarvikBackGuard;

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
  beforeEach(() => {
    stop = watchBack();
  });
  afterEach(() => stop());

  test('closes what is open, the newest first, and the page stays', async () => {
    const closed: string[] = [];
    const open = (name: string) => {
      const release = pushBackGuard(() => {
        closed.push(name);
        release();
        return true;
      });
    };
    open('viewer');
    open('sheet');
    await vi.waitFor(() => expect(guard()).toBeDefined());
    history.back();
    await vi.waitFor(() => expect(closed).toEqual(['sheet']));
    await vi.waitFor(() => expect(guard()).toBeDefined());
    history.back();
    await vi.waitFor(() => expect(closed).toEqual(['sheet', 'viewer']));
    expect([address(), guard()]).toEqual(['/page', undefined]);
  });

  test('needs no second press after something was closed by its own button', async () => {
    const close = pushBackGuard(() => true);
    await vi.waitFor(() => expect(guard()).toBeDefined());
    close();
    await vi.waitFor(() => expect([address(), guard()]).toEqual(['/page', undefined]));
  });

  test('passes over a guard that was left behind', async () => {
    const close = pushBackGuard(() => true);
    await vi.waitFor(() => expect(guard()).toBeDefined());
    history.pushState(null, '', '/next');
    close();
    await new Promise((resolve) => setTimeout(resolve, 50));
    history.back();
    await vi.waitFor(() => expect([address(), guard()]).toEqual(['/page', undefined]));
  });
});
