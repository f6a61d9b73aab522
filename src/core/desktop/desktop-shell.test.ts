import { afterEach, expect, test, vi } from 'vitest';
import { getDesktopMicAccess, getDesktopScreenCaptureAccess } from './desktop-access.ts';
import { desktopFetchImage } from './desktop-image.ts';
import { desktopDecryptSecret, getDesktopSecretsStatus } from './desktop-secrets.ts';
import { getDesktopLaunchSettings } from './desktop-settings.ts';
import { isDesktopShell } from './desktop-shell.ts';
import { onDesktopResume, onDesktopWebUpdateReady, setDesktopBadge } from './desktop-window.ts';
import type { DesktopShellBridge } from './types.ts';

const install = (shell: DesktopShellBridge) => vi.stubGlobal('sarvikDesktop', shell);
afterEach(() => vi.unstubAllGlobals());

const refuse = () => {
  throw new Error('no');
};

test.each<[string, DesktopShellBridge | undefined, string]>([
  ['in a browser', undefined, 'granted'],
  ['in a shell without methods', { isDesktop: true }, 'granted'],
  [
    'in a shell whose methods fail',
    {
      isDesktop: true,
      getMicAccessStatus: () => Promise.reject(new Error('no')),
      getScreenCaptureAccessStatus: refuse,
      decryptSecret: refuse,
      getSecretsStatus: refuse,
      fetchImage: refuse,
      onResume: refuse,
      setBadge: refuse,
    },
    'unknown',
  ],
])('the desktop functions return neutral values %s', async (_, shell, micAccess) => {
  if (shell) install(shell);
  expect(isDesktopShell()).toBe(shell !== undefined);
  expect(await getDesktopMicAccess()).toBe(micAccess);
  expect(await getDesktopScreenCaptureAccess()).toBe('unknown');
  expect(await getDesktopSecretsStatus()).toEqual({ available: false, backend: 'unknown' });
  expect(await desktopDecryptSecret('x')).toBeNull();
  expect(await desktopFetchImage('https://a.example/x.png')).toBeNull();
  setDesktopBadge(3);
  onDesktopResume(() => {})();
});

test('shell methods keep their context, and an error in the launch settings is logged', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const shell = {
    count: 0,
    setBadge(count: number) {
      this.count = count;
    },
    getLaunchSettings: refuse,
  };
  install(shell);
  setDesktopBadge(7);
  expect(shell.count).toBe(7);
  expect(await getDesktopLaunchSettings()).toBeNull();
  expect(warn).toHaveBeenCalledWith('failed to read the desktop launch settings', expect.any(Error));
  warn.mockRestore();
});

test('onDesktopWebUpdateReady reports an update once, and none after its release', async () => {
  let announce = () => {};
  const onWebUpdateReady = (listener: () => void) => {
    announce = listener;
    return () => {};
  };
  install({ onWebUpdateReady, isWebUpdatePending: async () => true });
  const listener = vi.fn<() => void>();
  onDesktopWebUpdateReady(listener);
  await vi.waitFor(() => expect(listener).toHaveBeenCalledOnce());
  announce();
  expect(listener).toHaveBeenCalledOnce();

  install({ onWebUpdateReady, isWebUpdatePending: async () => false });
  const late = vi.fn<() => void>();
  onDesktopWebUpdateReady(late)();
  announce();
  expect(late).not.toHaveBeenCalled();
});
