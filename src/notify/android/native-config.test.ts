import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_APP_CONFIG } from '#src/core/config/app-config.ts';
import { installPhoneShell, type ScriptedPhoneShell } from '#src/core/native/scripted-phone-shell.ts';
import { nativeLevels } from './native-levels.ts';
import { decideNativeConfigAction, sendNativeConfig } from './send-native-config.ts';

const READY = {
  loggedOut: false,
  enablement: 'enabled',
  allReady: true,
  nothingToWatch: false,
  persistedConfigEnabled: undefined,
} as const;

test.each([
  ['everything has loaded', {}, 'configure'],
  ['there is nothing to watch', { nothingToWatch: true }, 'disable'],
  ['it is unknown whether notifications are enabled', { enablement: 'unknown', loggedOut: true }, 'preserve'],
  ['notifications are disabled', { enablement: 'disabled' }, 'disable'],
  ['the user is signed out', { loggedOut: true }, 'disable'],
  ['nothing has loaded yet', { allReady: false, nothingToWatch: true }, 'preserve'],
  [
    'nothing has loaded yet, but an older config is enabled',
    { allReady: false, nothingToWatch: true, persistedConfigEnabled: true },
    'configure',
  ],
  ['only some parts have loaded', { allReady: false }, 'configure'],
] as const)('decideNativeConfigAction if %s', (_, change, action) =>
  expect(decideNativeConfigAction({ ...READY, ...change })).toBe(action),
);

let shell: ScriptedPhoneShell;
let configured: string[];
let isBroken: boolean;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['performance'] });
  configured = [];
  isBroken = false;
  shell = installPhoneShell('android', {
    SarvikNotification: {
      configure({ locale }: { locale: string }) {
        configured.push(locale);
        if (isBroken) throw new Error('The service is gone');
      },
    },
  });
});
afterEach(() => {
  shell.remove();
  vi.useRealTimers();
});

const send = (locale: string, force?: boolean) => sendNativeConfig({ enabled: false, locale }, force);

test('sendNativeConfig sends a config once, and again if it is forced or the last call failed', async () => {
  await Promise.all([send('a'), send('a'), send('b')]);
  expect(configured).toEqual(['a', 'b']);

  await Promise.all([send('b', true), send('b', true)]);
  vi.advanceTimersByTime(4_999);
  await send('b', true);
  expect(configured).toEqual(['a', 'b', 'b']);
  vi.advanceTimersByTime(1);
  await send('b', true);
  expect(configured).toEqual(['a', 'b', 'b', 'b']);

  isBroken = true;
  await expect(send('c')).rejects.toThrow('The service is gone');
  isBroken = false;
  await send('c');
  expect(configured.slice(4)).toEqual(['c', 'c']);
});

test('nativeLevels groups levels by community and channel, and prefers a chosen level to an older mute', () => {
  const settings = {
    ...DEFAULT_APP_CONFIG,
    mutedCommunities: ['t2:AB'],
    mutedChannels: ['t2:cd::1', 't2:cd::2'],
    notifLevels: { 't2:cd::2': 'all', 'wss://x.example::tea': 'all' },
  } as const;
  expect(nativeLevels(settings)).toEqual({
    default: 'all',
    communities: { ab: 'nothing' },
    channels: { 'cd:1': 'nothing', 'cd:2': 'all' },
  });
});
