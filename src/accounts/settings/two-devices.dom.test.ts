import 'fake-indexeddb/auto';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { SettingsDevice } from './settings-device.fixture.tsx';

let relays: readonly TestRelay[];
let secretKey: Uint8Array;
const devices: SettingsDevice[] = [];

beforeEach(async () => {
  secretKey = generateSecretKey();
  relays = await Promise.all([startTestRelay(), startTestRelay()]);
  vi.stubGlobal('ENV', { RELAYS: relays.map(({ url }) => url).join() });
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal('WebSocket', WebSocket);
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
});
afterEach(async () => {
  for (const device of devices.splice(0)) device.close();
  vi.unstubAllGlobals();
  await Promise.all(relays.map((relay) => relay.close()));
});

/** Each device has its own memory and its own storage. Under the same name the same device starts again. */
async function startDevice(name: string): Promise<SettingsDevice> {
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
  const device = openSettingsDevice(secretKey, getPublicKey(secretKey));
  devices.push(device);
  await vi.waitFor(() => device.screen);
  return device;
}

const SOON = { timeout: 10_000, interval: 20 };

test('what is changed on one device arrives on another', { timeout: 60_000 }, async () => {
  const phone = await startDevice('phone');
  const laptop = await startDevice('laptop');
  const t0 = Date.now();
  await new Promise((r) => setTimeout(r, 500));
  phone.screen.setTheme('light');
  await vi.waitFor(() => expect(laptop.screen.config.theme).toBe('light'), SOON);
  console.log('theme', Date.now() - t0);
  laptop.screen.updateConfig((config) => ({ ...config, mutedWords: ['spoiler'] }));
  await vi.waitFor(() => expect(phone.screen.config.mutedWords).toEqual(['spoiler']), SOON);
  console.log('words', Date.now() - t0);
  phone.screen.markRead('t2:a', 1_000);
  await vi.waitFor(() => expect(laptop.screen.getLastRead('t2:a')).toBe(1_000), SOON);
  console.log('read', Date.now() - t0);
  laptop.screen.levels.setLevel('t2:a', 'nothing');
  await vi.waitFor(() => expect(phone.screen.levels.getLevel('t2:a')).toBe('nothing'), {timeout: 20000, interval: 20});
  console.log('level', Date.now() - t0);
});
