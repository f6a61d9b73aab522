import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { useEffect } from 'react';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { cleanup, render } from 'vitest-browser-react';
import { newLogin } from '#src/accounts/login/login-record.ts';
import { loadLogins, storeLogins } from '#src/accounts/login/logins.ts';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { CONFIGURED_COMMUNITY_ID, MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { LOCKED_LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { NostrProvider } from '#src/core/relay/nostr-provider.tsx';
import { EventStoreProvider } from '#src/core/store/use-event-store.tsx';
import { BrowserRouter, useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { clearPendingSignupInvitation, getPendingSignupInvitation } from '#src/shell/routes/signup-invitation.ts';
import '#src/styles/styles.css';
import { AppRoutes } from './app-routes.tsx';
import { OpenRouteListener } from './open-route-listener.tsx';

const ALICE = 'a'.repeat(64) as Pubkey;
const HOME = `/c/${CONFIGURED_COMMUNITY_ID}`;
const CHAT = `${HOME}/${MAIN_CHANNEL_ID}`;
const FIRST = location.pathname + location.search;

const NO_RELAYS = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };

const signIn = async (isSignedIn: boolean) => {
  await storeLogins(isSignedIn ? [newLogin({ type: 'extension', pubkey: ALICE, data: null })] : []);
  await loadLogins();
};
const address = () => location.pathname + location.search + location.hash;

function open(path: string, { dmsDisabled = false, children = <></> } = {}) {
  history.pushState(null, '', path);
  const settings = settingsOf({ dmsDisabled });
  return render(
    <QueryClientProvider client={new QueryClient()}>
      <AppContext value={settings}>
        <EventStoreProvider>
          <NostrProvider relaySets={NO_RELAYS}>
            <ReadStateProvider>
              <BrowserRouter>
                <AppRoutes />
                {children}
              </BrowserRouter>
            </ReadStateProvider>
          </NostrProvider>
        </EventStoreProvider>
      </AppContext>
    </QueryClientProvider>,
  );
}

beforeEach(() => signIn(true));
afterEach(async () => {
  await cleanup();
  history.pushState(null, '', FIRST);
  localStorage.clear();
});

describe('routes of a signed-in user', () => {
  test.each([
    ['/', CHAT],
    [`${HOME}/all`, `${HOME}/all`],
    [`${HOME}/history`, `${HOME}/history`],
    [`/c/${ALICE}/all`, CHAT],
    ['/welcome', CHAT],
    ['/s/relay.example/group/t/first/m/message', CHAT],
    ['/import/discord', CHAT],
    ['/dms/abc?x=1#y', '/dm/abc?x=1#y'],
    ['/dms', '/dm'],
    ['/invite/foo', CHAT],
    ['/invite/NADDR1foo', '/invite/NADDR1foo'],
    ['/join?relay=relay.example', CHAT],
  ])('%s leads to %s', async (path, target) => {
    await open(path);
    await vi.waitFor(() => expect(address()).toBe(target));
    expect(getPendingSignupInvitation()).toBeUndefined();
  });

  test('the direct messages redirect to the main chat if they are disabled', async () => {
    await open('/dm', { dmsDisabled: true });
    await vi.waitFor(() => expect(address()).toBe(CHAT));
  });

  test('an unknown address shows the 404 page', async () => {
    const screen = await open('/a/b');
    await expect.element(screen.getByText('404')).toBeVisible();
  });
});

describe('routes of a signed-out user', () => {
  beforeEach(() => signIn(false));

  test.each([`${HOME}/all`, '/dm', '/settings', '/notifications'])(
    '%s redirects to the landing page, and opens after the login',
    async (path) => {
      const screen = await open(path);
      await expect.element(screen.getByRole('button', { name: 'Sign in' })).toBeVisible();
      expect(address()).toBe('/');
      await signIn(true);
      await expect.poll(address).toBe(path);
    },
  );

  test('a link opened by the phone waits for the login, also if the app is already running', async () => {
    const shell = installPhoneShell('ios', { App: { getLaunchUrl: () => ({ url: 'ostrel://open/notifications' }) } });
    onTestFinished(shell.remove);
    const screen = await open('/', { children: <OpenRouteListener /> });
    const landing = screen.getByRole('button', { name: 'Sign in' });
    await expect.element(landing).toBeVisible();
    await signIn(true);
    await expect.poll(address).toBe('/notifications');

    await signIn(false);
    await expect.element(landing).toBeVisible();
    shell.emit('App', 'appUrlOpen', { url: 'ostrel://open/invites' });
    await signIn(true);
    await expect.poll(address).toBe('/invites');
  });

  test('the landing page says so if the browser has deleted the login', async () => {
    localStorage.setItem(LOCKED_LOGIN_KEY, JSON.stringify([{ id: 'a', type: 'extension', pubkey: 'a'.repeat(64) }]));
    const screen = await open('/');
    await expect.element(screen.getByRole('alert')).toHaveTextContent('This browser has deleted your login');
  });

  test('an invitation link is stored for the sign-up', async () => {
    await open('/join?relay=relay.example&name=Ana');
    await expect.poll(getPendingSignupInvitation).toEqual({ relays: ['wss://relay.example'], name: 'Ana' });
    clearPendingSignupInvitation();
  });
});

/** Opens an address on top of the current page. */
let openOnTop: (path: string) => void;
let goTo: (path: string) => void;
function Opener() {
  const navigate = useNavigate();
  const backgroundLocation = useLocation();
  useEffect(() => {
    openOnTop = (path) => void navigate(path, { state: { backgroundLocation } });
    goTo = (path) => void navigate(path);
  });
  return null;
}

test('a profile opens in a dialog over the current page, and Back closes it', async () => {
  const screen = await open('/discover', { children: <Opener /> });
  const page = await screen.getByRole('main').findElement();
  openOnTop(`/${ALICE}`);
  await expect.element(screen.getByRole('dialog')).toBeVisible();
  expect([address(), page.isConnected]).toEqual([`/${ALICE}`, true]);
  history.back();
  await expect.element(screen.getByRole('dialog')).not.toBeInTheDocument();
  expect([address(), page.isConnected]).toEqual(['/discover', true]);
});

test('the layout stays mounted on the 404 page and on the way back to the main chat', async () => {
  const screen = await open('/discover', { children: <Opener /> });
  await screen.getByRole('main').findElement();
  // Calls and mini-apps end when this element is removed.
  const shell = document.querySelector('.h-dvh.overflow-clip');
  goTo('/a/b');
  await screen.getByRole('link', { name: 'Back to base' }).click();
  await expect.poll(address).toBe(CHAT);
  expect(shell?.isConnected).toBe(true);
});

test('the settings take the focus, and Escape closes them only if no menu is open above them', async () => {
  const screen = await open('/mesh', { children: <Opener /> });
  const page = await screen.getByRole('complementary').findElement();
  const link = screen.getByRole('button', { name: 'nearby mesh' }).element() as HTMLElement;
  link.focus();
  openOnTop('/settings#theme');
  const settings = screen.getByRole('dialog', { name: 'Settings' });
  await expect.element(settings).toHaveFocus();
  expect([page.isConnected, page.closest('[inert]') !== null]).toEqual([true, true]);

  const menu = document.createElement('div');
  menu.role = 'menu';
  document.body.append(menu);
  await userEvent.keyboard('{Escape}');
  await expect.element(settings).toBeVisible();
  menu.remove();
  await userEvent.keyboard('{Escape}');
  await expect.element(settings).not.toBeInTheDocument();
  expect([address(), page.isConnected, document.activeElement]).toEqual(['/mesh', true, link]);
});
