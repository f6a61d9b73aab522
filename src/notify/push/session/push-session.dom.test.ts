import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_PUSH_PREFS } from '#src/core/config/app-config.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { runAccountExitHooks } from '#src/accounts/login/account-exit.ts';
import type { NotificationConfig } from '../../config/types.ts';
import { foregroundNotificationsEnabled, requestForegroundNotifications } from '../../foreground/foreground-intent.ts';
import { BASE_PUSH_LIMITS } from '../watches/fit-push-watches.ts';
import type { PushInputs, PushPath } from './push-path.ts';
import { PushSession } from './push-session.ts';
import { webPushPath } from './web-push-path.ts';

const ME = 'e'.repeat(64) as Pubkey;
const DM_SPEC = {
  id: 'sarvik-dm17',
  relays: ['wss://a.example' as RelayUrl],
  filter: { kinds: [1059], '#p': [ME] },
};

let calls: string[];
let permission: NotificationPermission;
let isServiceAway: boolean;
let session: PushSession;
let stop: () => void;

const path: PushPath = {
  tag: '[push]',
  prepare: async () => ({
    kind: 'napp',
    limits: BASE_PUSH_LIMITS,
    async set(subscriptions, isCurrent) {
      calls.push(`set ${subscriptions.length}`);
      if (isServiceAway) throw new Error('away');
      return isCurrent();
    },
    clear: async () => void calls.push('clear'),
    async activate(prepareConfig, isCurrent) {
      await prepareConfig(isCurrent);
      return isCurrent();
    },
  }),
  readPermission: async () => ({ permission, isSubscribed: false }),
  configName: 'worker config',
  isConfigReady: () => true,
  collectConfig: async () => async () => void calls.push('write'),
  clearConfig: async () => void calls.push('forget'),
  silence: async () => void calls.push('silence'),
  watch: () => () => {},
};

const inputs = (changes: Partial<NotificationConfig> = {}): PushInputs => ({
  config: {
    specs: [DM_SPEC],
    notificationSettingsReady: true,
    planes: { groups: true, dm: true, tavrine: true },
    watchSetReady: true,
    ...changes,
  } as NotificationConfig,
  prefs: DEFAULT_PUSH_PREFS,
  mutedWords: [],
  mediaPolicy: { proxy: '' },
  profileRelays: [],
  locale: 'en',
});

beforeEach(() => {
  localStorage.clear();
  vi.spyOn(console, 'warn').mockReturnValue();
  calls = [];
  permission = 'granted';
  isServiceAway = false;
  begin();
});
afterEach(() => {
  stop();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function begin(changes: Partial<PushPath> = {}) {
  session = new PushSession({ ...path, ...changes }, ME);
  stop = session.start();
}

const settled = () => expect.poll(() => session.getState());

test('push is registered once the settings are known, and again only after a change', async () => {
  session.follow(inputs({ notificationSettingsReady: false }));
  await settled().toMatchObject({ ready: true, enabled: false });
  expect(calls).toEqual([]);
  session.follow(inputs());
  session.follow(inputs());
  await settled().toMatchObject({ enabled: true });
  const before = [...calls];
  session.follow(inputs());
  await new Promise((resolve) => setTimeout(resolve));
  expect(calls).toEqual(before);
  session.follow(inputs({ specs: [] }));
  await expect.poll(() => calls.filter((call) => call.startsWith('set'))).toEqual(['set 1', 'set 0']);
});

test('disabling push also disables the notifications of open pages until the user enables them', async () => {
  vi.stubGlobal('Notification', { permission: 'granted' });
  session.follow(inputs());
  await settled().toMatchObject({ enabled: true });
  expect(foregroundNotificationsEnabled()).toBe(true);
  await session.disable();
  expect(foregroundNotificationsEnabled()).toBe(false);
  await requestForegroundNotifications();
  expect(foregroundNotificationsEnabled()).toBe(true);
  vi.unstubAllGlobals();
});

test('an unavailable push service is called four times, then an error is shown and the user can retry', async () => {
  isServiceAway = true;
  await settled().toMatchObject({ ready: true });
  vi.useFakeTimers();
  session.follow(inputs());
  for (const [tries, waitMs] of [10_000, 20_000, 40_000, 600_000].entries()) {
    await vi.advanceTimersByTimeAsync(waitMs - 1);
    // Rendering again changes nothing.
    session.follow(inputs());
    expect(calls).toHaveLength(tries + 1);
    await vi.advanceTimersByTimeAsync(1);
  }
  expect(session.getState().error).toContain("couldn't refresh background notifications");
  vi.useRealTimers();
  isServiceAway = false;
  session.retry();
  await settled().toMatchObject({ enabled: true, error: undefined });
});

test('a failed permission check is repeated when the user returns to the page', async () => {
  stop();
  let isBroken = true;
  let comeBack = () => {};
  begin({
    watch(onChange) {
      comeBack = () => onChange('look');
      return () => {};
    },
    async readPermission() {
      if (isBroken) throw new TypeError('x is undefined');
      return { permission, isSubscribed: false };
    },
  });
  await settled().toMatchObject({ ready: false, error: expect.stringContaining("couldn't prepare") });
  isBroken = false;
  comeBack();
  await settled().toMatchObject({ ready: true, error: undefined });
});

test('preparing web push rejects after a minute if no service worker becomes ready', async () => {
  vi.stubGlobal('navigator', { serviceWorker: { ready: new Promise(() => {}) } });
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const reason = webPushPath(ME, {} as RelayPool)
    .prepare()
    .catch(reasonOf);
  await expect.poll(() => vi.getTimerCount()).toBeGreaterThan(0);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await reason).toContain("couldn't prepare background notifications");
  vi.unstubAllGlobals();
});

test('a denied permission is not an error', async () => {
  stop();
  permission = 'default';
  begin();
  session.follow(inputs());
  await settled().toMatchObject({ ready: true, permission: 'default', enabled: false });
  permission = 'denied';
  isServiceAway = true;
  await session.enable();
  expect(session.getState()).toMatchObject({ permission: 'denied', error: undefined, busy: false });
});

test('a config change while the user is enabling push is registered as well', async () => {
  stop();
  permission = 'default';
  begin({ subscribe: async () => ({}) as PushSubscription });
  session.follow(inputs());
  await settled().toMatchObject({ ready: true });
  const enabling = session.enable();
  await expect.poll(() => calls).toContain('set 1');
  permission = 'granted';
  session.follow(inputs({ specs: [] }));
  await enabling;
  await expect.poll(() => calls.filter((call) => call.startsWith('set'))).toEqual(['set 1', 'set 0']);
});

test('a config stored outside the browser is cleared without permission, and rewritten with it', async () => {
  stop();
  permission = 'denied';
  let comeBack = () => {};
  begin({
    clearsConfigWhenOff: true,
    readPermission: async () => ({ permission, isSubscribed: permission === 'granted' }),
    watch(onChange) {
      comeBack = () => onChange('look');
      return () => {};
    },
  });
  session.follow(inputs());
  await expect.poll(() => calls).toEqual(['forget']);
  permission = 'granted';
  comeBack();
  await expect.poll(() => calls.at(-1)).toBe('write');
  permission = 'denied';
  comeBack();
  await expect.poll(() => calls.at(-1)).toBe('forget');
});

test('leaving an account silences push before its registration is cleared, and nothing restores it', async () => {
  session.follow(inputs());
  await settled().toMatchObject({ enabled: true });
  calls = [];
  await runAccountExitHooks('account-change');
  session.follow(inputs({ specs: [] }));
  session.retry();
  expect(calls).toEqual(['silence', 'forget', 'clear']);
});

test('push that the user disabled stays disabled after a reload', async () => {
  session.follow(inputs());
  await settled().toMatchObject({ enabled: true });
  await session.disable();
  expect(calls.slice(-3)).toEqual(['silence', 'forget', 'clear']);
  calls = [];
  const next = new PushSession(path, ME);
  const end = next.start();
  next.follow(inputs());
  await expect.poll(() => next.getState()).toMatchObject({ ready: true, enabled: false });
  expect(calls.filter((call) => call !== 'forget')).toEqual([]);
  end();
});
