import { afterEach, expect, test, vi } from 'vitest';
import { isInAppPath } from './in-app-path.ts';
import { isIosPushAvailable, setIosActiveRoute, takePendingIosOpen, writeIosPushConfig } from './ios-push.ts';
import { getMaxLauncherShortcuts } from './launcher-shortcuts.ts';
import { peekNativeCallRing, setNativeCallPeer, takeNativeCallAnswer } from './native-calls.ts';
import { nativePlugin, onNativeEvent } from './native-plugin.ts';
import { getNativeDmCoverage, isBatteryExempt } from './notification-service.ts';
import { installPhoneShell, type ScriptedPhoneShell } from './scripted-phone-shell.ts';

let shell: ScriptedPhoneShell | undefined;
const install = (...args: Parameters<typeof installPhoneShell>) => (shell = installPhoneShell(...args));
afterEach(() => {
  shell?.remove();
  shell = undefined;
});

const neutralAnswers = async () => [
  await getNativeDmCoverage(),
  await isBatteryExempt(),
  await takeNativeCallAnswer('call', 'token'),
  await peekNativeCallRing('call'),
  await getMaxLauncherShortcuts(),
];

test.each([
  ['in a browser', undefined],
  ['on an iPhone', 'ios'],
  ['in an Android shell without plugins', 'android'],
] as const)('native calls return their defaults %s', async (_, platform) => {
  if (platform) install(platform, {});
  setNativeCallPeer('someone');
  expect(await neutralAnswers()).toEqual([new Map(), true, null, null, 8]);
  expect([isIosPushAvailable(), await takePendingIosOpen()]).toEqual([false, null]);
});

test('malformed answers of the Android plugins are dropped or replaced by defaults', async () => {
  const setCallPeer = vi.fn<(options: { peer: string }) => void>();
  install('android', {
    SarvikNotification: {
      getDmCoverage: () => ({
        relays: { 'WSS://A.example': 5, 'wss://b.example': 0, 'wss://c.example': '7', 'no relay': 1 },
      }),
      isIgnoringBatteryOptimizations: () => ({ ignoring: false }),
      consumeCallAnswer: () => ({ peer: 'p', secret: 's' }),
      peekCallRing: () => ({ peer: 'p', secret: 's', broker: 'b', createdAtMs: 9 }),
      setCallPeer,
    },
    ShareTarget: { getMaxShortcuts: () => ({ max: 0 }) },
  });
  setNativeCallPeer();
  const ring = { peer: 'p', secretHex: 's', broker: 'b', createdAtMs: 9 };
  const [coverage, ...others] = await neutralAnswers();
  expect([...(coverage as Map<string, number>)]).toEqual([[expect.stringMatching(/^wss:\/\/a\.example/), 5]]);
  expect(others).toEqual([false, null, ring, 8]);
  expect(setCallPeer).toHaveBeenCalledWith({ peer: '' });
});

test('on iOS, only writeIosPushConfig and takePendingIosOpen reject if the plugin fails', async () => {
  install('ios', { SarvikPush: { takePendingOpen: () => ({ path: '//evil.example' }) } });
  await setIosActiveRoute('/dm');
  expect(await takePendingIosOpen()).toBeNull();
  await expect(writeIosPushConfig({})).rejects.toThrow('not implemented');
  install('ios', { SarvikPush: {} });
  await expect(takePendingIosOpen()).rejects.toThrow('not implemented');
});

test('onNativeEvent stops after its disposer ran, and a promise can resolve to a native plugin', async () => {
  const phone = install('android', { Echo: { say: ({ text }: { text: string }) => text } });
  const heard = vi.fn<(data: unknown) => void>();
  const release = onNativeEvent('Echo', 'said', heard);
  phone.emit('Echo', 'said', 1);
  release();
  phone.emit('Echo', 'said', 2);
  expect(heard.mock.calls).toEqual([[1]]);

  const echo = await Promise.resolve(nativePlugin<{ say(options: { text: string }): Promise<string> }>('Echo'));
  expect(await echo.say({ text: 'hello' })).toBe('hello');
});

test.each([
  ['/dm/x?y#z', true],
  ['//evil.example', false],
  ['/\\evil.example', false],
  ['https://a.example', false],
  ['', false],
])('isInAppPath(%j) is %s', (text, inApp) => expect(isInAppPath(text)).toBe(inApp));
