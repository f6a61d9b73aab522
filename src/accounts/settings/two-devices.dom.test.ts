import 'fake-indexeddb/auto';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import type { AppConfig } from '#src/core/config/app-config.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { SecretKeySigner } from '../signers/secret-key-signer.ts';
import { loadPageParts } from '#src/core/names/start-as.fixture.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { SettingsDevice } from './settings-device.fixture.tsx';

let relays: readonly TestRelay[];
let secretKey: Uint8Array;
const devices: SettingsDevice[] = [];

let stopClock: () => void;

/** Runs the clock ten times as fast, because this code mostly waits: for more changes, and for silent relays. */
function speedUpClock(): () => void {
  const pump = setInterval(() => vi.advanceTimersByTime(100), 10);
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] });
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const controller = new AbortController();
    setTimeout(() => controller.abort(new DOMException('It took too long', 'TimeoutError')), ms);
    return controller.signal;
  });
  return () => {
    vi.useRealTimers();
    clearInterval(pump);
  };
}

beforeEach(async () => {
  stopClock = speedUpClock();
  secretKey = generateSecretKey();
  relays = await Promise.all([startTestRelay(), startTestRelay()]);
  vi.stubGlobal('ENV', { RELAYS: relays.map(({ url }) => url).join() });
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // no `act` around updates
});
afterEach(async () => {
  stopClock();
  vi.restoreAllMocks();
  for (const device of devices.splice(0)) device.close();
  vi.unstubAllGlobals();
  await Promise.all(relays.map((relay) => relay.close()));
});

/** Starts a device with its own memory and storage. Calling it again with the same name restarts that device. */
async function startDevice(name: string, isSlow = false, keepsParts = false): Promise<SettingsDevice> {
  const own = <Value>(value: Value) => (typeof value === 'string' ? `${name}/${value}` : value) as Value;
  vi.resetModules();
  vi.doMock('#src/core/names/databases.ts', async (load) => ({
    ...(await load<object>()),
    KV_DATABASE: own('kv'),
    VAULT_DATABASE: own('vault'),
    PUSH_STATE_DATABASE: own('push'),
    tenantDatabaseName: own,
  }));
  vi.doMock('#src/core/names/storage-keys.ts', async (load) => {
    const names = Object.entries(await load<Record<string, unknown>>());
    const ofDevice = (value: unknown) =>
      typeof value === 'function' ? (...args: unknown[]) => own(value(...args) as string) : own(value);
    return Object.fromEntries(names.map(([key, value]) => [key, ofDevice(value)]));
  });
  const { openSettingsDevice } = await import('./settings-device.fixture.tsx');
  await loadPageParts(keepsParts);
  const device = openSettingsDevice(secretKey, getPublicKey(secretKey), isSlow);
  devices.push(device);
  await vi.waitFor(() => device.screen);
  return device;
}

const editionsOn = ({ events }: TestRelay) => events.map(({ id }) => id).join();
const CUSTOM_THEME = { colors: { background: '222 18% 9%', text: '0 0% 100%', primary: '200 80% 50%' } };
const eventually = (check: () => void) => vi.waitFor(check, { interval: 10 });

/** Starts devices of an account with synced settings, created by choosing a theme. */
async function startSyncedDevices<Names extends readonly string[]>(...names: Names) {
  const started: SettingsDevice[] = [];
  // With several devices, each one repairs its own changes and needs its own code for that.
  for (const name of names) started.push(await startDevice(name, false, names.length > 2));
  started[0]?.screen.setTheme('light');
  await eventually(() =>
    expect(started.map(({ screen }) => screen.getConfig().theme)).toEqual(names.map(() => 'light')),
  );
  return started as { readonly [Index in keyof Names]: SettingsDevice };
}

test('settings, read positions and notification levels are synced to the other device', async () => {
  const [phone, laptop] = await startSyncedDevices('phone', 'laptop');
  laptop.screen.updateConfig((config) => ({ ...config, mutedWords: ['spoiler'] }));
  phone.screen.markRead('t2:a', 1_000);
  laptop.screen.levels.setLevel('t2:a', 'nothing');
  await eventually(() => {
    expect(phone.screen.getConfig().mutedWords).toEqual(['spoiler']);
    expect(laptop.screen.getLastRead('t2:a')).toBe(1_000);
    expect(phone.screen.levels.getLevel('t2:a')).toBe('nothing');
  });
  phone.screen.levels.setLevel('t2:a', undefined);
  await eventually(() => expect(laptop.screen.getConfig()).toMatchObject({ notifLevels: {}, mutedCommunities: [] }));
});

test.each(['system', 'dark'] as const)(
  'a theme chosen before the settings are loaded is kept and synced: %s',
  async (theme) => {
    const [phone] = await startSyncedDevices(`phone before ${theme}`);
    const tablet = await startDevice(`tablet with ${theme}`, true);
    tablet.screen.setTheme(theme);
    tablet.startServices();
    await eventually(() => expect(phone.screen.getConfig().theme).toBe(theme));
    expect(tablet.screen.getConfig().theme).toBe(theme);
  },
);

test.each([
  ['before its services begin', false],
  ['while they begin', true],
])('restoreSettings gives a new device the theme before or while its services start: %s', async (name, hasBegun) => {
  const [phone] = await startSyncedDevices(`phone with a theme ${name}`);
  // The settings' key is published before them.
  await eventually(() => expect(relays.map(({ events }) => events.length)).toEqual([2, 2]));
  const tablet = await startDevice(`tablet that is new ${name}`, true);
  if (hasBegun) {
    tablet.startServices();
    await new Promise((resolve) => setTimeout(resolve, 1_500));
  }
  await tablet.restoreSettings();
  expect(tablet.screen.getConfig().theme).toBe('light');
  phone.screen.setTheme('dark');
  tablet.startServices();
  await eventually(() => expect(tablet.screen.getConfig().theme).toBe('dark'));
});

test('a new device keeps the app relays until it has the account’s relay list', async () => {
  const [phone] = await startSyncedDevices('phone with relays of its own');
  await eventually(() => expect(relays.map(({ events }) => events.length)).toEqual([2, 2]));
  const before = editionsOn(relays[0]!);
  const ownRelays = { relays: relays.map(({ url }) => ({ url, read: true, write: true })), updatedAt: 1 };
  const relayMetadata = { ...ownRelays, pubkey: getPublicKey(secretKey) as Pubkey };
  phone.screen.updateConfig((config) => ({ ...config, relayMetadata, useAppRelays: false, useUserRelays: true }));
  await eventually(() => expect(editionsOn(relays[0]!)).not.toBe(before));
  const tablet = await startDevice('tablet without relays', true);
  await tablet.restoreSettings();
  expect(tablet.screen.getConfig()).toMatchObject({ useAppRelays: true });
});

test.each<[string, boolean, Partial<AppConfig>]>([
  ['is replaced by what was chosen elsewhere', false, { mutedWords: ['spoiler'], useUserRelays: false }],
  ['stays where nobody has chosen', true, {}],
])('a value that a new device assumes for a setting %s', async (name, expected, chosen) => {
  const [phone] = await startSyncedDevices(`phone where it ${name}`);
  await eventually(() => expect(relays.map(({ events }) => events.length)).toEqual([2, 2]));
  const before = editionsOn(relays[0]!);
  phone.screen.updateConfig((config) => ({ ...config, ...chosen }));
  await vi.waitUntil(() => expected || editionsOn(relays[0]!) !== before);
  for (const isLate of [false, true]) {
    const tablet = await startDevice(`tablet where it ${name}, ${isLate ? 'late' : 'early'}`, true);
    const { ConfigDoc } = await import('./sync/config-doc.ts');
    const doc = new ConfigDoc('metadata', getPublicKey(secretKey) as Pubkey, tablet.screen.updateConfig);
    if (isLate) await tablet.restoreSettings();
    doc.assume({ useUserRelays: true });
    tablet.startServices();
    await eventually(() => expect(tablet.screen.getConfig().theme).toBe('light'));
    await new Promise((resolve) => setTimeout(resolve, 5_000));
    expect(tablet.screen.getConfig().useUserRelays).toBe(expected);
    expect(phone.screen.getConfig().useUserRelays).toBe(false);
  }
});

test('muting a room starts the settings sync and survives a new login; reading alone starts none', async () => {
  const phone = await startDevice('phone before the logout');
  phone.screen.markRead('t2:a', 1_000);
  phone.screen.updateConfig((config) => ({ ...config, accountStandingSeen: true, startedDms: ['a'] }));
  await new Promise((resolve) => setTimeout(resolve, 1_000));
  expect(relays.flatMap(({ events }) => events)).toEqual([]);

  phone.screen.levels.setLevel('t2:a', 'nothing');
  await vi.waitFor(() => expect(phone.screen.levels.getLevel('t2:a')).toBe('nothing'));
  const { finishDelayedJobs } = await import('./sync/delayed-job.ts');
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(await finishDelayedJobs(20_000)).toBe(true);
  phone.close();
  const laptop = await startDevice('laptop after the logout');
  await eventually(() => expect(laptop.screen.levels.getLevel('t2:a')).toBe('nothing'));
});

test('a theme chosen before the services start begins the settings sync of a new account', async () => {
  const tablet = await startDevice('first tablet', true);
  tablet.screen.setTheme('light');
  tablet.startServices();
  const laptop = await startDevice('laptop beside it');
  await eventually(() => expect(laptop.screen.getConfig().theme).toBe('light'));
});

test('the preferred voice server is reset when the user leaves the account', async () => {
  const phone = await startDevice('phone of two accounts');
  const { getPreferredVoiceServer } = await import('#src/core/voice/preferred-server.ts');
  phone.screen.updateConfig((config) => ({ ...config, preferredVoiceServer: 'voice.example' }));
  await eventually(() => expect(getPreferredVoiceServer()).toBe('voice.example'));
  await (await import('#src/core/exit-resets.ts')).runExitResets();
  expect(getPreferredVoiceServer()).toBe('');
});

test.each<[string, Pubkey | null]>([
  ['logs out', null],
  ['changes to another account', getPublicKey(generateSecretKey()) as Pubkey],
])('settings stay unchanged on the device and on the relays when the user %s', async (name, next) => {
  const [phone, laptop] = await startSyncedDevices(`phone of one that ${name}`, `laptop of one that ${name}`);
  laptop.screen.updateConfig((config) => ({ ...config, mutedWords: ['spoiler'] }));
  await eventually(() => expect(phone.screen.getConfig().mutedWords).toEqual(['spoiler']));
  const before = relays.map(editionsOn);
  const { setActivePubkey } = await import('#src/core/config/active-account.ts');
  setActivePubkey(next);
  await new Promise((resolve) => setTimeout(resolve, 5_000));
  expect(relays.map(editionsOn)).toEqual(before);
  expect(phone.screen.getConfig()).toMatchObject({ theme: 'light', mutedWords: ['spoiler'] });
});

test('read positions and notification levels are synced although one relay is down', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // The outbox keeps trying.
  const [phone, laptop] = await startSyncedDevices('first of one relay', 'second of one relay');
  relays[1]?.script({ down: true });
  laptop.screen.markRead('t2:a', 1_000);
  phone.screen.levels.setLevel('t2:a', 'nothing');
  await eventually(() => {
    expect(phone.screen.getLastRead('t2:a')).toBe(1_000);
    expect(laptop.screen.levels.getLevel('t2:a')).toBe('nothing');
  });
});

test('the relay list is synced although the signer never decrypts the settings root', async () => {
  vi.doMock('./keys/read-settings-root.ts', () => ({ readSettingsRoot: () => new Promise(() => {}) }));
  const phone = await startDevice('phone with a silent signer');
  vi.doUnmock('./keys/read-settings-root.ts');
  const list = { kind: 10_002, created_at: 1_000, content: '', tags: relays.map(({ url }) => ['r', url]) };
  relays[0]?.add(finalizeEvent(list, secretKey));
  await eventually(() => expect(phone.screen.getConfig().relayMetadata.updatedAt).toBe(1_000));
});

test('concurrent changes to different settings on two devices are merged, and published once', async () => {
  const [phone, laptop] = await startSyncedDevices('left', 'right');
  phone.screen.levels.setLevel('t2:c', 'nothing');
  await eventually(() => expect(laptop.screen.levels.getLevel('t2:c')).toBe('nothing'));

  phone.screen.updateConfig((config) => ({ ...config, mutedWords: ['spoiler'] }));
  laptop.screen.updateConfig((config) => ({
    ...config,
    absoluteTimestamps: true,
    customTheme: { ...CUSTOM_THEME, font: undefined },
  }));
  phone.screen.levels.setLevel('t2:a', 'mentions');
  laptop.screen.levels.setLevel('t2:b', 'nothing');
  phone.screen.markRead('t2:a', 1_000);
  laptop.screen.markRead('t2:b', 2_000);
  await eventually(() => {
    for (const { screen } of [phone, laptop]) {
      expect(screen.getConfig()).toMatchObject({ theme: 'light', mutedWords: ['spoiler'], absoluteTimestamps: true });
      expect(screen.getConfig().notifLevels).toEqual({ 't2:a': 'mentions', 't2:b': 'nothing', 't2:c': 'nothing' });
      expect(screen.readState).toEqual({ 't2:a': 1_000, 't2:b': 2_000 });
      expect(screen.getConfig().customTheme).toEqual(CUSTOM_THEME);
    }
  });

  // Once these changes are published, neither device has anything left to publish.
  const aWhile = () => new Promise((resolve) => setTimeout(resolve, 20_000));
  await aWhile();
  const [editions] = relays.map(editionsOn);
  await aWhile();
  expect(editionsOn(relays[0]!)).toBe(editions);
});

test('a choice made offline gives way to one that was made later elsewhere', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // The outbox keeps trying.
  const hoursLater = () => vi.setSystemTime(Date.now() + 4 * 3_600_000);
  const [phone, laptop] = await startSyncedDevices('phone in a tunnel', 'laptop at home');
  laptop.close();
  for (const relay of relays) relay.script({ down: true });
  hoursLater();
  phone.screen.levels.setLevel('t2:a', 'nothing');
  await eventually(() => expect(phone.screen.levels.getLevel('t2:a')).toBe('nothing'));
  await new Promise((resolve) => setTimeout(resolve, 5_000));
  phone.close();

  for (const relay of relays) relay.script();
  hoursLater();
  const laptopAgain = await startDevice('laptop at home');
  laptopAgain.screen.levels.setLevel('t2:a', 'mentions');
  const before = relays.map(editionsOn);
  await eventually(() => expect(relays.map(editionsOn)).not.toEqual(before));
  hoursLater();
  const phoneAgain = await startDevice('phone in a tunnel');
  await eventually(() => expect(phoneAgain.screen.levels.getLevel('t2:a')).toBe('mentions'));
  await new Promise((resolve) => setTimeout(resolve, 20_000));
  expect(laptopAgain.screen.levels.getLevel('t2:a')).toBe('mentions');
});

test.each<[string, RelayScript]>([
  ['is silent', { silent: true }],
  ['answers late', { delayMs: 9_000 }],
  ['is down', { down: true }],
])('changes are merged and not overwritten if the relay with the newest settings %s', async (name, trouble) => {
  const [first, second] = relays as readonly [TestRelay, TestRelay];
  const [phone, laptop] = await startSyncedDevices(`phone that ${name}`, `laptop that ${name}`);
  // One relay gets the devices' changes a moment before the other.
  await eventually(() => expect(editionsOn(first)).toBe(editionsOn(second)));
  laptop.close();
  second.script(trouble);
  phone.screen.updateConfig((config) => ({ ...config, mutedWords: ['spoiler'] }));
  await eventually(() => expect(editionsOn(first)).not.toBe(editionsOn(second)));
  phone.close();

  // Only the first relay has the change, and now it doesn't answer.
  second.script();
  first.script(trouble);
  const before = editionsOn(second);
  const laptopAgain = await startDevice(`laptop that ${name}`);
  laptopAgain.screen.updateConfig((config) => ({ ...config, absoluteTimestamps: true }));
  await eventually(() => expect(editionsOn(second)).not.toBe(before));

  first.script();
  const tablet = await startDevice(`tablet that ${name}`);
  await eventually(() => {
    for (const { screen } of [laptopAgain, tablet]) {
      expect(screen.getConfig()).toMatchObject({ theme: 'light', mutedWords: ['spoiler'], absoluteTimestamps: true });
    }
  });
});

/** Pseudo-random numbers, always the same for a seed. */
function numbersFrom(seed: number): () => number {
  let last = seed;
  return () => (last = (last * 48_271) % 2_147_483_647) / 2_147_483_647;
}

const TROUBLES: readonly RelayScript[] = [
  {},
  { silent: true },
  { delayMs: 3_000 },
  { closeRequests: 'error: busy', refuseEvents: 'error: busy' },
  { refuseEvents: 'error: disk full' },
];

test.each([
  [1, 'knows its relays'],
  [2, 'has no relay list'],
])('three devices keep all changes while relays fail at random: seed %i, an account that %s', async (seed, home) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // The outbox keeps trying.
  const tags = relays.map(({ url }) => ['r', url]);
  const relayList = finalizeEvent({ kind: 10_002, created_at: 1_000, content: '', tags }, secretKey);
  if (home === 'knows its relays') for (const relay of relays) relay.add(relayList);
  const random = numbersFrom(seed);
  const oneOf = <Item>(items: readonly Item[]): Item => items[Math.floor(random() * items.length)]!;
  const devices = await startSyncedDevices(...['phone', 'laptop', 'tablet'].map((name) => `${name} of seed ${seed}`));

  const made = { follows: [] as string[], blocks: [] as string[], words: [] as string[], fields: [] as string[] };
  const changes: Record<keyof typeof made, (screen: SettingsDevice['screen'], item: string) => unknown> = {
    follows: (screen, person) => screen.follow(person),
    blocks: (screen, person) => screen.block(person),
    words: (screen, word) =>
      screen.updateConfig((config) => ({ ...config, mutedWords: [...config.mutedWords, word].toSorted() })),
    fields: (screen, name) => screen.setProfileField(name, 'set'),
  };
  const changing: Promise<void>[] = [];
  const change = async (item: string) => {
    const kind = oneOf(Object.keys(made) as (keyof typeof made)[]);
    try {
      await changes[kind](oneOf(devices).screen, item);
    } catch (error) {
      // The user is told that nothing was changed and can try again.
      if ((error as Error).name !== 'PublishQueuedError') return;
    }
    made[kind].push(item);
  };
  for (let count = 0; count < 16; count++) {
    for (const relay of relays) {
      relay.script();
      relay.script(oneOf(TROUBLES));
    }
    changing.push(change(String(count).padStart(64, '0')));
    await new Promise((resolve) => setTimeout(resolve, random() * 15_000));
  }
  for (const relay of relays) relay.script();
  await Promise.all(changing);

  const newest = (kind: number) =>
    relays
      .flatMap(({ events }) => events.filter((event) => event.kind === kind))
      .toSorted((a, b) => b.created_at - a.created_at || (a.id < b.id ? -1 : 1))[0];
  const peopleIn = (list: readonly string[][]) => list.flatMap(([name, key = '']) => (name === 'p' ? [key] : []));
  const { nip44 } = new SecretKeySigner(secretKey);
  const allOf = (...lists: readonly (readonly string[])[]) => lists.map((list) => list.toSorted());
  await vi.waitFor(
    async () => {
      const blocked = newest(10_000)?.content;
      const hidden = blocked ? await nip44.decrypt(getPublicKey(secretKey), blocked) : '[]';
      const profile = JSON.parse(newest(0)?.content ?? '{}') as object;
      const words = devices.map(({ screen }) => screen.getConfig().mutedWords);
      const lists = [peopleIn(newest(3)?.tags ?? []), peopleIn(JSON.parse(hidden) as string[][]), Object.keys(profile)];
      expect(allOf(...lists, ...words)).toEqual(
        allOf(made.follows, made.blocks, made.fields, ...devices.map(() => made.words)),
      );
    },
    { interval: 50, timeout: 90_000 },
  );
});
