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
  ['all is known', {}, 'configure'],
  ['there is nothing to watch', { nothingToWatch: true }, 'disable'],
  ['nobody knows yet whether it may run', { enablement: 'unknown', loggedOut: true }, 'preserve'],
  ['it is switched off', { enablement: 'disabled' }, 'disable'],
  ['nobody is signed in', { loggedOut: true }, 'disable'],
  ['nothing is known yet', { allReady: false, nothingToWatch: true }, 'preserve'],
  ['it works by an old config', { allReady: false, nothingToWatch: true, persistedConfigEnabled: true }, 'configure'],
  ['a part is known', { allReady: false }, 'configure'],
] as const)('what the service is told when %s', (_, change, action) =>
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

test('a config is sent once, and again when it did not arrive or was lost', async () => {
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

test('levels go by community and channel; what was chosen last wins over what was muted before', () => {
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
