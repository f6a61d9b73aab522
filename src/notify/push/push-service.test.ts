// Tests this device and the push service over a real relay.
import 'fake-indexeddb/auto';
import { getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { sleep } from '#src/core/clock.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { RelayConnection } from '#src/core/relay/relay-connection.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { pushStateGet, pushStatePut } from '#src/core/store/push-state.ts';
import { startPushService, type PushService } from '../../../test/network/push-service.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import { loadPushIdentity, type PushIdentity } from './service/push-identity.ts';
import { PushServiceClient } from './service/push-service-client.ts';
import { syncPushWatches } from './sync/sync-push-watches.ts';
import type { PushSync } from './sync/types.ts';
import { retireWebPushEndpoint } from './sync/web-push-endpoint.ts';
import { webPushTarget } from './sync/web-push-target.ts';
import { SERVICE_PUSH_LIMITS } from './watches/fit-push-watches.ts';

const ME = 'e'.repeat(64) as Pubkey;
const RELAY = 'wss://a.example' as RelayUrl;
const DM_SPEC = { id: 'sarvik-dm17', relays: [RELAY], filter: { kinds: [1059], '#p': [ME] } };
const READY = { groups: true, dm: true, tavrine: true };

let relay: TestRelay;
let service: PushService;
let connection: RelayConnection;
let identity: PushIdentity;
let client: PushServiceClient;

beforeEach(async () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, text: string) => void stored.set(key, text),
    removeItem: (key: string) => void stored.delete(key),
  });
  relay = await startTestRelay();
  service = startPushService([relay.url]);
  await service.ready;
  connection = new RelayConnection(relay.url, { openSocket: ((url) => new WebSocket(url)) as OpenSocket });
  identity = await loadPushIdentity();
  client = newClient();
});
afterEach(async () => {
  await Promise.all([connection.close(), service.close()]);
  await relay.close();
  vi.unstubAllGlobals();
});

const newClient = (timeoutMs?: number) =>
  new PushServiceClient({
    servicePubkey: service.pubkey,
    relays: [relay.url as RelayUrl],
    secretKey: identity.secretKey,
    pool: { relay: () => connection },
    ...(timeoutMs !== undefined && { timeoutMs }),
  });

/** A browser has one push address at a time, and may refuse to give it up. */
function newBrowser({ givesUp = true } = {}) {
  let subscription: PushSubscription | null = null;
  let count = 0;
  const pushManager = {
    getSubscription: async () => subscription,
    subscribe: async () =>
      (subscription ??= {
        endpoint: `https://push.example/${++count}`,
        options: {},
        toJSON: () => ({ keys: { p256dh: 'p', auth: 'a' } }),
        unsubscribe: async () => {
          if (givesUp) subscription = null;
          return givesUp;
        },
      } as unknown as PushSubscription),
  };
  return { pushManager } as unknown as ServiceWorkerRegistration;
}

function newSync(registration = newBrowser(), changes: Partial<PushSync> = {}): PushSync {
  const options = { userVisibleOnly: true, applicationServerKey: new Uint8Array() } as const;
  return {
    kind: 'sync',
    target: webPushTarget(client, () => ({ registration, identity, options })),
    pubkey: ME,
    specs: [DM_SPEC],
    lastRead: () => new Map(),
    notificationSettingsReady: true,
    planes: READY,
    prepareConfig: async () => {},
    ...changes,
  };
}

const registered = () => service.clients.get(getPublicKey(identity.secretKey));
const isCurrent = () => true;

test('loadPushIdentity returns the stored identity, whose private key is never stored in plain text', async () => {
  expect(await loadPushIdentity()).toEqual(identity);
  expect(localStorage.getItem('ostrel:nostr-push2-identity:v1')).not.toContain(identity.vapidPrivateKey);
  const plain = { sk: 'a'.repeat(64), vapidPrivateKey: 'x', vapidPublicKey: 'y' };
  localStorage.setItem('ostrel:nostr-push2-identity:v1', JSON.stringify(plain));
  expect(await loadPushIdentity()).toMatchObject({ vapidPrivateKey: 'x', vapidPublicKey: 'y' });
});

test('concurrent calls get their own answers, and a refused or unanswered call rejects', async () => {
  await client.create({ method: 'apn', token: 't', topic: 'p', environment: 'production' });
  expect(await Promise.all([client.call('ping'), client.get(), client.call('ping')])).toEqual(['pong', [], 'pong']);
  service.script({ refuse: () => 'No room' });
  await expect(client.ping()).rejects.toThrow('No room');
  service.script({ silent: true });
  await expect(newClient(200).ping()).rejects.toThrow('The push service did not answer');
});

test('an immediate answer is received even if the relay is slow to open the subscription', async () => {
  relay.script({ holdRequests: () => sleep(100) });
  await newClient(5_000).create({ method: 'apn', token: 't', topic: 'p', environment: 'production' });
  expect(service.calls).toEqual(['create']);
});

test('a relay that is down does not delay a call', async () => {
  const gone = { req: async function* () {}, event: () => new Promise(() => {}) };
  const nowhere = 'wss://gone.example' as RelayUrl;
  const hopeful = new PushServiceClient({
    servicePubkey: service.pubkey,
    relays: [nowhere, relay.url as RelayUrl],
    secretKey: identity.secretKey,
    pool: { relay: (url) => (url === nowhere ? (gone as never) : connection) },
  });
  await hopeful.create({ method: 'apn', token: 't', topic: 'p', environment: 'production' });
  expect(service.calls).toEqual(['create']);
});

test('syncPushWatches registers a device once, and again if the service has forgotten it', async () => {
  const sync = newSync();
  expect(await syncPushWatches(sync, isCurrent)).toEqual({ completed: true, activated: true, dropped: 0 });
  expect(registered()).toEqual({
    registration: {
      method: 'web',
      endpoint: 'https://push.example/1',
      p256dh: 'p',
      auth: 'a',
      vapid_private_key: identity.vapidPrivateKey,
    },
    subscriptions: [{ filters: [DM_SPEC.filter], relays: [RELAY] }],
  });
  await syncPushWatches(sync, isCurrent);
  service.forget();
  await syncPushWatches(sync, isCurrent);
  expect(service.calls).toEqual(['create', 'set', 'set', 'set', 'create', 'set']);
  await syncPushWatches({ kind: 'clear', target: sync.target }, isCurrent);
  expect([registered(), localStorage.getItem('ostrel:push-last-set:v1')]).toEqual([undefined, null]);
});

test('subscriptions whose data is still loading stay registered, but not for another account', async () => {
  const browser = newBrowser();
  await syncPushWatches(newSync(browser), isCurrent);
  const half = { specs: [], planes: { ...READY, dm: false } };
  await syncPushWatches(newSync(browser, half), isCurrent);
  expect(registered()?.subscriptions).toHaveLength(1);
  await syncPushWatches(newSync(browser, { ...half, pubkey: 'f'.repeat(64) as Pubkey }), isCurrent);
  expect(registered()?.subscriptions).toHaveLength(0);
  const unknown = newSync(browser, { notificationSettingsReady: false });
  expect(await syncPushWatches(unknown, isCurrent)).toMatchObject({ completed: false });
});

test('a push endpoint that the browser can’t release is not registered for the next account', async () => {
  await pushStatePut('disabled', true);
  const [stubborn, other] = [newBrowser({ givesUp: false }), newBrowser()];
  await syncPushWatches(newSync(stubborn), isCurrent);
  expect(await pushStateGet('disabled')).toBeUndefined();
  await retireWebPushEndpoint(stubborn);
  await expect(syncPushWatches(newSync(stubborn), isCurrent)).rejects.toThrow('could not be retired safely');
  expect(await pushStateGet('disabled')).toBe(true);
  await (await other.pushManager.subscribe()).unsubscribe();
  expect(await syncPushWatches(newSync(other), isCurrent)).toMatchObject({ activated: true });
  expect(localStorage.getItem('ostrel:web-push-retirement:v1')).toBeNull();
});

test('a push endpoint that a closed page failed to release is replaced before the next registration', async () => {
  const browser = newBrowser();
  await syncPushWatches(newSync(browser), isCurrent);
  localStorage.setItem('ostrel:web-push-retirement:v1', '{"unsubscribeSucceeded":false}');
  expect(await syncPushWatches(newSync(browser), isCurrent)).toMatchObject({ activated: true });
  expect(registered()?.registration).toMatchObject({ endpoint: 'https://push.example/2' });
});

test('of too many channels, the most recently read are watched, and the selection is kept for a day', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const channels = Array.from({ length: 800 }, (_, at) => String(at).padStart(64, '0'));
  const spec = { id: 'sarvik-t2-x', relays: DM_SPEC.relays, filter: { kinds: [1059], authors: channels } };
  const watched = async (read: readonly string[]) => {
    let authors: readonly string[] = [];
    const target = {
      kind: 'web',
      limits: SERVICE_PUSH_LIMITS,
      set: async (subscriptions) => {
        authors = subscriptions.flatMap(({ filters }) => filters.flatMap((filter) => filter.authors ?? []));
        return true;
      },
      clear: async () => {},
      activate: async () => true,
    } satisfies PushSync['target'];
    const lastRead = () => new Map(read.map((channel, at) => [channel, at + 1]));
    const result = await syncPushWatches(newSync(undefined, { target, specs: [spec], lastRead }), isCurrent);
    expect(result.dropped).toBe(1);
    return authors;
  };
  const latest = channels.slice(300);
  const first = await watched(latest);
  expect(first.length).toBeGreaterThan(500);
  expect(first.filter((channel) => latest.includes(channel))).toHaveLength(Math.min(first.length, latest.length));
  expect(await watched(channels.slice(0, 500))).toEqual(first);
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 90_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  expect(await watched(channels.slice(0, 500))).toEqual(expect.arrayContaining(channels.slice(0, 500)));
});
