import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { NostrEvent, NostrFilter } from '../contracts/events.ts';
import type { RelayUrl } from '../contracts/ids.ts';
import type { RelayPool } from '../contracts/relay.ts';
import type { Release } from '../contracts/release.ts';
import { authorQueryKey } from './author-profile.ts';

const [ana, ben, cho] = ['a', 'b', 'c'].map((letter) => letter.repeat(64)) as [string, string, string];
const HINTED = 'wss://hinted.example' as RelayUrl;
const MINUTE_MS = 60_000;

const profileOf = (pubkey: string, name: string, created_at = 1): NostrEvent => ({
  id: `${name}-${created_at}`,
  pubkey,
  kind: 0,
  created_at,
  tags: [],
  content: JSON.stringify({ name }),
  sig: 'signed',
});

const realTimeout = setTimeout;
let profiles: typeof import('./profile-sync.ts');
let sync: typeof import('../sync/sync-scheduler.ts');
let queryClient: QueryClient;
let stop: Release = () => {};
/**
 * The events on the account's relays and on the hinted one, and the authors requested from each since the last
 * `takeAsked`.
 */
let held: { account: NostrEvent[]; hinted: NostrEvent[] };
let asked: { account: string[]; hinted: string[] };
let isHintedSilent: boolean;

const relayOf = (name: 'account' | 'hinted') => ({
  query: async ([filter]: NostrFilter[]) => {
    asked[name].push(...(filter?.authors ?? []));
    if (name === 'hinted' && isHintedSilent) await new Promise(() => {});
    return held[name].filter(({ pubkey }) => filter?.authors?.includes(pubkey));
  },
});
const nostr = { ...relayOf('account'), relay: () => relayOf('hinted'), routeOf: () => [] } as unknown as RelayPool;
const want = (...pubkeys: string[]) => profiles.wantProfiles(pubkeys, { nostr, queryClient });
const nameOf = (pubkey: string) =>
  queryClient.getQueryData<{ metadata?: { name?: string } }>(authorQueryKey(pubkey))?.metadata?.name;

/** Advances the time, and lets a run that has begun finish. */
async function pass(ms: number) {
  await vi.advanceTimersByTimeAsync(ms);
  while (sync.getSyncTopicState('profiles').status === 'pending') {
    await new Promise((resolve) => void realTimeout(resolve, 1)); // The database uses real time.
    await vi.advanceTimersByTimeAsync(10);
  }
}
function takeAsked() {
  const before = asked;
  asked = { account: [], hinted: [] };
  return before;
}

async function openPage() {
  stop();
  vi.resetModules();
  profiles = await import('./profile-sync.ts');
  sync = await import('../sync/sync-scheduler.ts');
  (await import('../sync/boot-settled.ts')).markBootSettled();
  queryClient = new QueryClient();
  const releases = [sync.startSync(), profiles.startProfiles()];
  stop = () => {
    for (const release of releases) release();
  };
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date', 'performance'], now: 1_000_000_000 });
  vi.stubGlobal('window', new EventTarget());
  held = { account: [], hinted: [] };
  isHintedSilent = false;
  takeAsked();
  await openPage();
});
afterEach(async () => {
  stop();
  await (await import('../store/local-db.ts')).wipeLocalDatabases();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a silent relay does not delay the wanted profiles, and delays later ones by at most 3 seconds', async () => {
  isHintedSilent = true;
  held.account = [profileOf(ana, 'Ana'), profileOf(ben, 'Ben')];
  profiles.wantProfileRelayHints([HINTED]);
  want(ana);
  while (nameOf(ana) === undefined) {
    await new Promise((resolve) => void realTimeout(resolve, 1));
    await vi.advanceTimersByTimeAsync(10);
  }
  expect(sync.getSyncTopicState('profiles').status).toBe('pending');
  want(ben);
  await pass(3_000);
  expect(nameOf(ben)).toBe('Ben');
});

test('one run requests all wanted profiles once from each relay, and the newest edition wins', async () => {
  held = {
    account: [profileOf(ana, 'Ana', 2), profileOf(ben, 'Ben')],
    hinted: [profileOf(ana, 'Old'), profileOf(cho, 'Cho')],
  };
  profiles.wantProfileRelayHints([HINTED, `${HINTED}/`, 'https://no-relay.example']);
  want(ana, ben);
  want(cho, ana, '');
  await pass(0);
  expect([nameOf(ana), nameOf(ben), nameOf(cho)]).toEqual(['Ana', 'Ben', 'Cho']);
  expect(takeAsked()).toEqual({ account: [ana, ben, cho], hinted: [ana, ben, cho] });

  // Now they are in the device database, so no relay is needed.
  await openPage();
  want(ana, cho);
  await pass(0);
  expect([nameOf(ana), nameOf(cho), takeAsked().account]).toEqual(['Ana', 'Cho', []]);
});

test('holdKnownProfiles defers changes of known names until its promise resolves, but not new names', async () => {
  held.account = [profileOf(ana, 'Ana')];
  want(ana);
  await pass(0);
  await openPage();
  await vi.advanceTimersByTimeAsync(20 * MINUTE_MS);
  held.account = [profileOf(ana, 'Something rude', 2), profileOf(ben, 'Ben')];
  let arrive = () => {};
  profiles.holdKnownProfiles(new Promise<void>((resolve) => (arrive = resolve)));
  want(ana, ben);
  await pass(1_000);
  expect([nameOf(ana), nameOf(ben)]).toEqual(['Ana', 'Ben']);
  arrive();
  await pass(1_000);
  expect(nameOf(ana)).toBe('Something rude');
});

test('a profile wanted right after a run is loaded within 500 ms', async () => {
  held.account = [profileOf(ana, 'Ana'), profileOf(ben, 'Ben')];
  want(ana);
  await pass(0);
  want(ben);
  await pass(500);
  expect([takeAsked().account, nameOf(ben)]).toEqual([[ana, ben], 'Ben']);
});

test.each([
  ['10 minutes ago is not requested again', 10 * MINUTE_MS, []],
  ['20 minutes ago is requested again', 20 * MINUTE_MS, [ana]],
  ['in the future, by a clock that ran ahead, is requested again', -1_440 * MINUTE_MS, [ana]],
])('a profile fetched %s', async (_, agoMs, expected) => {
  held.account = [profileOf(ana, 'Ana')];
  const release = want(ana);
  await pass(0);
  release();
  await pass(1_000); // The job pauses between two runs.
  takeAsked();
  vi.setSystemTime(Date.now() + agoMs);
  want(ana);
  await pass(0);
  expect(takeAsked().account).toEqual(expected);
});

test('a missing profile is requested every minute while wanted, and less often afterwards', async () => {
  held.account = [profileOf(ben, 'Ben')];
  want(ben);
  const release = want(ana);
  await pass(0);
  await pass(MINUTE_MS);
  await pass(MINUTE_MS);
  expect(takeAsked().account).toEqual([ben, ana, ana, ana]);
  release();

  // Another wanted profile keeps the job busy, so only a new want can make it run immediately.
  const rewant = async () => {
    const releaseAgain = want(ana);
    await pass(0);
    releaseAgain();
    return takeAsked().account;
  };
  const passTwoMinutes = async () => {
    for (const ms of [MINUTE_MS, MINUTE_MS, 10_000]) await pass(ms);
  };
  await passTwoMinutes();
  expect(await rewant()).toEqual([]);
  await passTwoMinutes();
  expect(await rewant()).toEqual([ana]);
});

test('profiles that could not be found offline are requested again once online, and once a relay is reached', async () => {
  const socket = { readyState: 1, send() {}, close() {} } as unknown as WebSocket;
  const { RoutedRelayPool } = await import('../relay/relay-pool.ts');
  const relaySets = { poolReadRelays: [HINTED], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool({ relaySets }, () => socket);
  want(ana);
  await pass(500);
  window.dispatchEvent(new Event('online'));
  await pass(500);
  expect(takeAsked().account).toEqual([ana, ana]);
  held.account = [profileOf(ana, 'Ana')];
  pool.connect();
  socket.onopen?.(new Event('open'));
  await pass(500);
  expect(nameOf(ana)).toBe('Ana');
  await pool.close();
});

test('a newly hinted relay is immediately asked for the profiles that the other relays lack', async () => {
  held = { account: [profileOf(ben, 'Ben')], hinted: [profileOf(ana, 'Ana')] };
  want(ana, ben);
  await pass(0);
  await pass(5_000);
  takeAsked();
  profiles.wantProfileRelayHints([HINTED]);
  await pass(0);
  expect(takeAsked()).toEqual({ account: [ana], hinted: [ana] });
  expect(nameOf(ana)).toBe('Ana');
});
