// An account with several devices and relays, some of which don't answer.
import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { followListPubkeys } from '#src/accounts/lists/follows/follow-list.ts';
import { REFUSES_FUTURE, YEAR_MS } from '#src/accounts/lists/own/account-device.fixture.ts';
import { changeList, evenIfQueued, repairList } from '#src/accounts/lists/own/change-list.ts';
import { pickNewestReplaceable } from '#src/accounts/lists/own/editions.ts';
import { relayTagUrls } from '#src/accounts/lists/own/list-tags.ts';
import { ensureSettingsRoot } from '#src/accounts/settings/keys/ensure-settings-root.ts';
import { readSettingsRoot } from '#src/accounts/settings/keys/read-settings-root.ts';
import type { SettingsDocKey, SettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { APP_DATA_KIND } from '#src/accounts/settings/keys/settings-root.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { mutateCommunityList } from '#src/community/sync/list/mutate-community-list.ts';
import { syncCommunityList } from '#src/community/sync/list/sync-community-list.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { hasUntakenEvents, listOutbox } from '#src/core/publish/outbox.ts';
import { sendOutboxNow } from '#src/core/publish/send-outbox.ts';
import { sendOwedEvents } from '#src/core/publish/send-owed-events.ts';
import { isRelayCoolingDown, noteRelayClosed, noteRelayOpened } from '#src/core/relay/relay-cooldown.ts';
import type { OpenSocket } from '#src/core/relay/relay-link.ts';
import { RoutedRelayPool } from '#src/core/relay/relay-pool.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { clearFoldCache } from '#src/core/store/fold-cache.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { startTestRelay, type TestRelay } from '../../../test/network/relay.ts';
import type { SetupAccess } from './copy-setup.ts';
import { followSiteRelays, formerSiteRelays } from './follow-site-relays.ts';
import { pullLatest } from './pull-latest.ts';
import { confirmsAbsence, publishRelayList } from './relay-list.ts';
import { syncNow } from './sync-now.ts';

/**
 * Runs before the imports are evaluated, so a module that reads ENV while it loads already finds
 * home as the relay. For the same reason the callback can't use imported values; RelayUrl is a
 * type and gone at run time.
 */
const [home, one, two, three, four] = vi.hoisted(() => {
  const urls = ['home', 'one', 'two', 'three', 'four'].map((name) => `wss://${name}.example`);
  Object.assign(globalThis, { ENV: { RELAYS: urls[0], OSTREL_COMMUNITY_ID: '' } });
  return urls as RelayUrl[] as [RelayUrl, RelayUrl, RelayUrl, RelayUrl, RelayUrl];
});
/**
 * beforeEach starts a relay for each of these, and the socket factory in openDevice can reach no
 * others.
 */
const URLS = [home, one, two, three, four];

/**
 * These kinds are replaceable: of an author's editions the newest created_at counts, which is why
 * the tests below set dates so deliberately.
 */
const [PROFILE, FOLLOWS, MUTES, SEARCH_RELAYS, RELAY_LIST, DM_RELAYS] = [0, 3, 10_000, 10_007, 10_002, 10_050];
/**
 * 33302 is in the addressable range, where the d tag is part of the identity. Editions with
 * different d tags are separate parts and don't replace one another.
 */
const [INVITES, COMMUNITIES] = [13_303, 33_302];

/**
 * One account serves all tests of a run. What separates the tests are the new relays of beforeEach
 * and the wipe in openDevice.
 */
const secretKey = generateSecretKey();
const pubkey = getPublicKey(secretKey) as Pubkey;
const user = { method: 'nsec', pubkey, signer: new SecretKeySigner(secretKey) } as const;

let relays: ReadonlyMap<string, TestRelay>;
const pools: RoutedRelayPool[] = [];
/**
 * Looks the relay up at the time of the call, because beforeEach replaces the whole map. The URL
 * must be one of URLS, without a path or trailing slash.
 */
const at = (url: RelayUrl): TestRelay => relays.get(url)!;

beforeEach(async () => {
  relays = new Map(await Promise.all(URLS.map(async (url) => [url, await startTestRelay()] as const)));
  // Relays that are down or refuse events are part of these tests, so the warnings about them are
  // kept out of the output.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Taken before the spy is installed. Calling AbortSignal.timeout from within the mock would call
  // the mock again without end.
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  // Waiting for a silent relay takes a twentieth of the time: a limit of 10,000 ms ends after 500
  // ms. Timers made in other ways keep their length.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 20));
});
afterEach(async () => {
  // splice empties the array while it hands over the pools, so the next test doesn't close them a
  // second time.
  await Promise.all(pools.splice(0).map((pool) => pool.close()));
  await Promise.all([...relays.values()].map((relay) => relay.close()));
  // Cooldowns are noted by URL and not by pool. Since the URLs are the same in all tests, a relay
  // that one test left cooling down would still be avoided in the next.
  for (const url of URLS) noteRelayOpened(url);
  vi.restoreAllMocks();
});

/**
 * Everything is dated 1,000 unless fields says otherwise. An event's id is a hash of its contents,
 * so two calls with the same arguments give the same id.
 */
const edition = (kind: number, tags: string[][], fields: Partial<EventTemplate> = {}): NostrEvent =>
  signWithSecretKey({ kind, tags, content: '', created_at: 1_000, ...fields }, secretKey, pubkey);
/**
 * Reads the test relay's memory directly, without a connection, and therefore also works while the
 * relay is scripted to be down.
 */
const newestOn = (url: RelayUrl, kind: number) => pickNewestReplaceable(at(url).events, pubkey, kind);
/**
 * An r tag without a marker stands for reading and writing, which is what entriesOf spells out as
 * two flags.
 */
const relayListOf = (...urls: RelayUrl[]) =>
  edition(
    RELAY_LIST,
    urls.map((url) => ['r', url]),
  );
const entriesOf = (...urls: RelayUrl[]) => urls.map((url) => ({ url, read: true, write: true }));

/** The app on a device that only knows the account's relay list. */
async function openDevice(list: NostrEvent | undefined, settings: Partial<AppConfig> = {}): Promise<SetupAccess> {
  // The process holds one device at a time. Opening another drops the caches and local databases
  // of the former, so whatever the new one knows comes from its arguments or from relays.
  await runExitResets();
  clearFoldCache();
  await wipeLocalDatabases();
  // The pool gets no relays of its own; which ones are asked depends on the account's settings and
  // the calls.
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const pool = new RoutedRelayPool(
    { relaySets },
    ((url) => new WebSocket(at(new URL(url).origin as RelayUrl).url)) as OpenSocket,
  );
  pools.push(pool);
  const context = settingsOf({ searchRelays: [], useAppRelays: false, useUserRelays: true, ...settings });
  // Puts the list into the settings as if the device had read it earlier, with its id and date. No
  // relay receives it here; a test that wants it there adds it itself.
  if (list) {
    const { created_at: updatedAt, id: eventId } = list;
    const entries = entriesOf(...list.tags.map(([, url]) => url as RelayUrl));
    context.updateConfig((config) => ({ ...config, relayMetadata: { relays: entries, updatedAt, eventId, pubkey } }));
  }
  const store = await getEventStore();
  const access = { pool, store, user, queryClient: new QueryClient(), settings: context };
  // Read from the store that was just wiped, so keys made on an earlier device aren't carried
  // over. Tests that need keys wrap the device in withKeys.
  const keys = await readSettingsRoot(store, user.signer, pubkey);
  // Has to follow updateConfig, because the relays are derived from the list that was put into the
  // settings there.
  return { ...access, keys, relays: selfStateRelays(context.getConfig(), pubkey) };
}
/**
 * Returns a copy with the keys; the device that was passed in keeps its old ones. sealedDoc needs
 * a keyring and so works only with such a copy.
 */
const withKeys = async (device: SetupAccess): Promise<SetupAccess> => ({
  ...device,
  keys: await ensureSettingsRoot(device, true, async () => {}),
});

/**
 * Adds a new community through the ordinary list change and returns its id, by which the tests
 * recognize it after a sync, a move or a restore.
 */
async function joinCommunity(device: SetupAccess): Promise<string> {
  const { community } = freshCommunity('Tavern', pubkey, [one]);
  const material = joinMaterialFromCommunity(community);
  const entry = { community_id: community.idHex, seed: material, current: material, added_at: 1 };
  await mutateCommunityList(device, { type: 'add', entry });
  return community.idHex;
}

test('syncNow publishes the newest edition of each list to all relays, and to a silent one later', async () => {
  const list = relayListOf(one, two, three);
  at(one).add(list, edition(MUTES, [['p', 'old']]), edition(FOLLOWS, [['p', 'new']], { created_at: 2_000 }));
  at(two).add(edition(MUTES, [['p', 'new']], { created_at: 2_000 }), edition(FOLLOWS, [['p', 'old']]));
  at(three).add(edition(MUTES, [['p', 'newest']], { created_at: 3_000 }));
  // The newest mutes, dated 3,000, are now out of reach. The best edition the first sync can find
  // is the one dated 2,000 on relay two.
  at(three).script({ down: true });
  // The search relay and the muted word exist only in this device's settings, not as records on a
  // relay.
  const device = await withKeys(await openDevice(list, { searchRelays: [home], mutedWords: ['crane'] }));
  const communityId = await joinCommunity(device);

  const report = await syncNow(device);
  // The silent relay counts as a destination too; that it took nothing shows in
  // rejectedDeliveries.
  expect(report.destinations).toBe(3);
  expect(report.rejectedDeliveries).toBeGreaterThan(0);
  for (const url of [one, two] as const) {
    expect(newestOn(url, MUTES)?.tags).toEqual([['p', 'new']]);
    expect(newestOn(url, FOLLOWS)?.tags).toEqual([['p', 'new']]);
    expect(newestOn(url, RELAY_LIST)).toEqual(list);
    // It is unknown whether the silent relay has one.
    expect(newestOn(url, SEARCH_RELAYS)).toBeUndefined();
  }

  // Calling script without arguments lets the relay answer normally again. It still has the events
  // it was given before.
  at(three).script();
  const { records, rejectedDeliveries } = await syncNow(device);
  expect(rejectedDeliveries).toBe(0);
  expect(records).toBeGreaterThan(5);
  for (const url of [one, two, three] as const) {
    // With relay three answering, 3,000 beats 2,000, and the mutes that the first sync spread are
    // replaced on the other two.
    expect(newestOn(url, MUTES)?.tags).toEqual([['p', 'newest']]);
    expect(newestOn(url, SEARCH_RELAYS)?.tags).toContainEqual(['relay', home]);
  }
  // Opening a device wipes the local list and only relay three is asked, so the community can have
  // come from nowhere but the copy made by the second sync.
  const communities = await syncCommunityList({ ...(await openDevice(list)), relays: [three] });
  expect(communities.list.entries.map(({ community_id }) => community_id)).toEqual([communityId]);
});

// In the first case the relays answer, but the relay list is known to the device alone. In the
// second nothing answers. Either way no relay confirms the list.
test.each([
  ['no relay has the relay list', {}],
  ['all relays are down', { down: true }],
])('syncNow rejects and publishes nothing if %s', async (_, script) => {
  const device = await withKeys(await openDevice(relayListOf(one, two), { mutedWords: ['crane'] }));
  // A copy of the array, since the relay's own may grow. Comparing with it allows for events that
  // the setup of the device left there.
  const before = [...at(one).events];
  for (const url of [one, two] as const) at(url).script(script);
  await expect(syncNow(device)).rejects.toThrow('nothing was published');
  expect(at(one).events).toEqual(before);
});

test('syncNow publishes a list that only this device has, until a silent relay returns with a newer one', async () => {
  const list = relayListOf(one, two);
  at(one).add(list);
  // Dated 2,000 against the 1,000 of the device's own list below, so it must win as soon as this
  // relay answers again.
  at(two).add(edition(FOLLOWS, [['p', 'newer']], { created_at: 2_000 }));
  const device = await withKeys(await openDevice(list));
  at(two).script({ down: true });
  // Writes to the local store only; publishing it is left to syncNow.
  await device.store.event(edition(FOLLOWS, [['p', 'kept']]));
  await syncNow(device);
  expect(newestOn(one, FOLLOWS)?.tags).toEqual([['p', 'kept']]);
  at(two).script();
  await syncNow(device);
  for (const url of [one, two] as const) expect(newestOn(url, FOLLOWS)?.tags).toEqual([['p', 'newer']]);
});

test('a record that is too large for one relay reaches another one that was down', async () => {
  const list = relayListOf(one, two);
  at(two).add(list);
  // The function returns the reason for a refusal, or undefined to accept. It goes by the kind, so
  // the length of the profile doesn't decide the outcome here.
  at(two).script({ refuseEvents: ({ kind }) => (kind === PROFILE ? 'invalid: event too large' : undefined) });
  const device = await withKeys(await openDevice(list));
  at(one).script({ down: true });
  await device.store.event(edition(PROFILE, [], { content: JSON.stringify({ about: 'a'.repeat(70_000) }) }));
  // One relay refuses and the other is down, so the sync fails. The profile nevertheless stays in
  // the outbox, from which sendOutboxNow delivers it below.
  await expect(syncNow(device)).rejects.toThrow('No relay accepted setup record kind 0');
  at(one).script();
  await sendOutboxNow(device.pool, 2_000);
  expect(newestOn(one, PROFILE)).toBeDefined();
});

test('an account moves to new relays, is restored on a new device, and moves back while a relay is down', async () => {
  const list = relayListOf(one, two);
  // Home isn't in the list but holds a copy of it, as a place where a device that knows nothing of
  // the account can look.
  for (const url of [home, one, two] as const) at(url).add(list);
  at(one).add(edition(MUTES, [['p', 'muted']]));
  const device = await withKeys(await openDevice(list, { mutedWords: ['crane'] }));
  const communityId = await joinCommunity(device);
  await syncNow(device);

  await publishRelayList(device, entriesOf(three, four));
  expect(device.settings.getConfig().relayMetadata.relays).toEqual(entriesOf(three, four));
  // The former relays and home get the new list as well. A device that still asks there learns
  // from it where the account has gone.
  for (const url of [home, one, two, three, four] as const) {
    expect(newestOn(url, RELAY_LIST)?.tags).toEqual([
      ['r', three],
      ['r', four],
    ]);
  }

  // Of the relays in the new list only four is left, so the restore has to manage with this one
  // source.
  for (const url of [one, two, three] as const) at(url).script({ down: true });
  const other = await openDevice(undefined);
  expect(await pullLatest(other)).toMatchObject({ sources: 1 });
  expect(other.settings.getConfig()).toMatchObject({ mutedWords: ['crane'], useUserRelays: true });
  const otherRelays = selfStateRelays(other.settings.getConfig(), pubkey);
  expect((await syncCommunityList({ ...other, relays: otherRelays })).list.entries[0]?.community_id).toBe(communityId);

  at(one).script();
  // Keys and relays are taken again after pullLatest. Those in other date from before the restore,
  // when the device knew neither the list nor the account's data.
  const back = { ...other, keys: await readSettingsRoot(other.store, user.signer, pubkey), relays: otherRelays };
  // Ends a cooldown that the failed connections may have caused. A relay that is down but not
  // cooling down still has to answer, so the move is rejected.
  noteRelayOpened(three);
  await expect(publishRelayList(back, entriesOf(one))).rejects.toThrow('Not all current account-state relays');
  // Reports failed connections until the relay counts as gone. The same move then goes through
  // without it.
  while (!isRelayCoolingDown(three)) noteRelayClosed(three);
  await publishRelayList(back, entriesOf(one));
  expect(newestOn(one, MUTES)?.tags).toEqual([['p', 'muted']]);
  expect(newestOn(one, RELAY_LIST)?.tags).toEqual([['r', one]]);
});

// Accepting an event isn't enough: the first case acknowledges events and loses them, which only
// reading them back reveals. In all three cases the old list must stay in force, both on the relay
// and in the settings.
test.each([
  ['accepts events but does not store them', { forget: true }, `${two} did not retain setup record kind`],
  ['refuses events', { refuseEvents: 'blocked: no' }, 'still missing setup record kind'],
  ['is down', { down: true }, 'Every proposed'],
])('publishRelayList rejects a new relay that %s', async (_, script, failure) => {
  const list = relayListOf(one);
  at(one).add(list, edition(MUTES, [['p', 'muted']]));
  at(two).script(script);
  const device = await openDevice(list);
  await expect(publishRelayList(device, entriesOf(one, two))).rejects.toThrow(failure);
  expect(newestOn(one, RELAY_LIST)).toEqual(list);
  expect(device.settings.getConfig().relayMetadata.eventId).toBe(list.id);
});

test('a relay that is gone can be left once a new one has taken the long follow list', async () => {
  const list = relayListOf(one, two);
  // Pads the number to 64 digits so that it has the form of a public key: person 7 becomes 63
  // zeros and a 7.
  const follows = (count: number, created_at: number) =>
    edition(
      FOLLOWS,
      Array.from({ length: count }, (_, person) => ['p', String(person).padStart(64, '0')]),
      { created_at },
    );
  at(two).add(list, follows(800, 1_000));
  // The limit lies between the 800 people this relay already holds and the 1,500 in the device's
  // newer list.
  at(two).script({ refuseEvents: ({ tags }) => (tags.length > 850 ? 'invalid: event too large' : undefined) });
  at(one).script({ down: true });
  while (!isRelayCoolingDown(one)) noteRelayClosed(one);
  const device = await openDevice(list);
  await device.store.event(follows(1_500, 2_000));

  // 1,500 people less the limit of 850 makes 650 too many. The pattern accepts 600 to 699, as the
  // advice needn't hit the limit exactly.
  await expect(publishRelayList(device, entriesOf(two))).rejects.toThrow(/Unfollow 6\d\d people, or add a relay/);
  // Unlike the profile that was too large, this list must not wait in the outbox after the
  // rejected move.
  expect((await listOutbox()).filter(({ event }) => event.kind === FOLLOWS)).toEqual([]);
  // Newer than the device's list but 690 people shorter. After the repair, relay three must still
  // receive all 1,500.
  const theirs = follows(810, 3_000);
  at(two).add(theirs);
  await repairList({ ...device, nostr: device.pool, eventStore: getEventStore() }, FOLLOWS, theirs);
  // Relay one stays in the list for now. Relay three takes the long list, and only then can the
  // next call leave one out.
  await publishRelayList(device, entriesOf(one, two, three));
  expect(followListPubkeys(newestOn(three, FOLLOWS))).toHaveLength(1_500);
  await publishRelayList(device, entriesOf(two, three));
  expect(device.settings.getConfig().relayMetadata.relays).toEqual(entriesOf(two, three));
});

test('a follow list dated a year ahead is signed once for a new relay that refuses such dates', async () => {
  const list = relayListOf(one);
  // Event dates are in seconds, hence the division of YEAR_MS.
  const ahead = edition(FOLLOWS, [['p', 'friend']], { created_at: nowSeconds() + YEAR_MS / 1_000 });
  at(one).add(list, ahead);
  at(two).script(REFUSES_FUTURE);
  const device = await openDevice(list);
  // The spy still signs. Events made by edition don't pass through this signer, so the calls
  // counted are those of the code under test.
  const signEvent = vi.spyOn(user.signer, 'signEvent');
  await publishRelayList(device, entriesOf(one, two));
  await publishRelayList(device, entriesOf(two));
  expect(newestOn(two, FOLLOWS)?.tags).toEqual(ahead.tags);
  // The first move needs an edition with a date that relay two accepts, and the second must reuse
  // it. Counting by kind leaves out the relay lists, which are signed as well.
  expect(signEvent.mock.calls.filter(([{ kind }]) => kind === FOLLOWS)).toHaveLength(1);
});

test('publishRelayList rejects if another device has changed the relay list', async () => {
  const list = relayListOf(one);
  // The device knows the list dated 1,000 while its relay already has this one. Publishing would
  // silently undo the other device's change.
  const newer = edition(RELAY_LIST, [['r', two]], { created_at: 2_000 });
  at(one).add(newer);
  await expect(publishRelayList(await openDevice(list), entriesOf(three))).rejects.toThrow('changed on another device');
  expect(newestOn(one, RELAY_LIST)).toEqual(newer);
});

test('publishRelayList rejects a first relay list if the relays are down or already have one', async () => {
  const device = await openDevice(undefined);
  // Without an answer it's unknown whether the account already has a list, and a first list could
  // replace it.
  at(home).script({ down: true });
  await expect(publishRelayList(device, entriesOf(one))).rejects.toThrow('nothing was published');
  at(home).script();
  await publishRelayList(device, entriesOf(one));
  const list = newestOn(home, RELAY_LIST);
  expect(list?.tags).toEqual([['r', one]]);
  // Turns the rejection into a value, so that its name and the list it found can both be compared.
  const failure = await publishRelayList(await openDevice(undefined), entriesOf(two)).catch((error: unknown) => error);
  expect(failure).toMatchObject({ name: 'ExistingRelayListError', discovery: { event: list } });
});

/**
 * The content is no ciphertext, and the date lies far ahead, so this edition counts as the newest
 * even after a sync has published a readable one.
 */
const SEALED = { content: 'sealed for somebody else', created_at: 4_000_000_000 };
/**
 * These documents are signed with a key from the keyring instead of the account's own, and found
 * by their d tag.
 */
const sealedDoc = async (device: SetupAccess, pick: (keyring: SettingsKeyring) => SettingsDocKey) => {
  const { d, signer } = pick(device.keys.keyring!);
  return signer.signEvent({ kind: APP_DATA_KIND, tags: [['d', d]], ...SEALED });
};
/**
 * This part can be decrypted, but it declares more parts than the relay holds. With 3 declared and
 * one event added, openCommunities finds the set incomplete and reports 1 of 3.
 */
const partOf = async (declared: number) => ({
  content: await user.signer.nip44.encrypt(pubkey, JSON.stringify({ frags: declared, entries: [], tombstones: [] })),
});

/**
 * The expected messages by action; a move fails like a sync unless it has its own text. Keep pull
 * last, since the test runs the actions in this order and pull wipes the local data that the other
 * two use.
 */
const withholding = (restored: string, published: string, moved = published) => ({
  sync: published,
  move: moved,
  pull: `${restored}; nothing was restored`,
});

// A row names just the actions that must fail. Search relays that can't be read stop only the
// restore, and for the reactions a move isn't tried.
test.each<[string, (device: SetupAccess) => Promise<NostrEvent>, Partial<Record<'pull' | 'sync' | 'move', string>>]>([
  [
    'search relays',
    async () => edition(SEARCH_RELAYS, [], SEALED),
    { pull: 'Your search-relay list could not be decrypted' },
  ],
  [
    'invite links',
    async () => edition(INVITES, [], SEALED),
    withholding(
      'Your creator invite records could not be decrypted',
      'Your creator invite records could not be decrypted; nothing was published',
      'Your creator invite records could not be decrypted; the NIP-65 relay set was not changed',
    ),
  ],
  [
    'private conversations',
    (device) => sealedDoc(device, ({ dmConversations }) => dmConversations[3]!),
    withholding(
      'Your DM conversation index could not be decrypted completely',
      'An existing DM conversation index document could not be decrypted',
    ),
  ],
  [
    'favourite GIFs',
    (device) => sealedDoc(device, ({ gifFavorites }) => gifFavorites),
    withholding(
      'Your GIF favorites could not be decrypted completely',
      'The GIF favorites document could not be decrypted',
    ),
  ],
  [
    'reactions',
    (device) => sealedDoc(device, ({ settings }) => settings.reactions),
    {
      sync: 'Could not decrypt your existing private settings (reactions)',
      pull: 'Your private OSTREL settings (reactions) could not be decrypted',
    },
  ],
  [
    'communities',
    async () => edition(COMMUNITIES, [['d', '0']], SEALED),
    withholding(
      'Your encrypted community list could not be decrypted',
      'Your encrypted community list could not be decrypted; nothing was published',
    ),
  ],
  [
    'communities beyond the first part',
    async () => edition(COMMUNITIES, [['d', '0']], await partOf(3)),
    {
      ...withholding('', 'Only 1 of 3 parts of the list of your communities were found, so nothing was published'),
      pull: 'Only 1 of 3 parts of the list of your communities were found, so nothing was restored',
    },
  ],
])('if the account’s %s can’t be read, sync, move and restore change nothing', async (_, seal, failures) => {
  const list = relayListOf(one);
  at(one).add(list);
  const device = await withKeys(await openDevice(list, { mutedWords: ['crane'] }));
  // Puts readable records on the relay first, the muted word among them, so that a restore would
  // have something to bring back.
  await syncNow(device);
  at(one).add(await seal(device));
  // Taken after the sealed event was added, because that one is expected to stay.
  const before = [...at(one).events];
  let other = device;
  const actions = {
    sync: () => syncNow(device),
    move: () => publishRelayList(device, entriesOf(two)),
    // Hands the new device to other as well, so that its settings can be checked after the
    // rejection.
    pull: async () => pullLatest((other = await openDevice(list))),
  };
  for (const [action, text] of Object.entries(failures)) {
    await expect(actions[action as keyof typeof actions]()).rejects.toThrow(text);
  }
  expect([at(one).events, at(two).events]).toEqual([before, []]);
  // The new device must not have taken over the muted word, although that part could be read: one
  // unreadable part holds back the whole restore.
  expect(other.settings.getConfig().mutedWords).toEqual([]);
});

test('what only some relays lack doesn’t count as unsent, and is copied while the others are away', async () => {
  setActivePubkey(pubkey);
  const list = relayListOf(one, two, three);
  for (const url of [one, two, three] as const) at(url).add(list);
  // Relay two alone has the mutes, so the sync has to copy them to the others.
  at(two).add(edition(MUTES, [['p', 'muted']]));
  const device = await withKeys(await openDevice(list));
  // It refuses new events but still answers queries, unlike a relay that is down.
  at(two).script({ refuseEvents: 'error: busy' });
  const access = { ...device, nostr: device.pool, eventStore: getEventStore(), relays: [one, two] };
  const edit = () => ({ tags: [['relay', four]], content: '' });
  // Relay one takes the change and two refuses it. evenIfQueued lets the test go on with that
  // delivery still open.
  await evenIfQueued(changeList(access, { kind: DM_RELAYS, unconfirmed: { id: '', defaultMessage: '' }, edit }));
  at(two).script();
  at(one).script({ down: true });
  await syncNow(device);
  expect(newestOn(two, DM_RELAYS)?.tags).toContainEqual(['relay', four]);
  // Relay one is down and still lacks the mutes. Such a copy is owed to one relay while others
  // have the record, so it isn't reported as unsent.
  expect(await hasUntakenEvents()).toBe(false);
  expect(newestOn(three, MUTES)).toBeDefined();
  at(one).script();
  noteRelayOpened(one);
  // The resets between the rounds drop what is kept in memory, as when the app is closed and
  // opened again. The owed copy has to outlast that.
  for (let visits = 0; visits < 2; visits++) {
    await sendOwedEvents(device.pool, 10_000, new AbortController().signal);
    await runExitResets();
  }
  expect(newestOn(one, MUTES)).toBeDefined();
  setActivePubkey(null);
});

test('syncNow and publishRelayList reject if all relays have lost the community list', async () => {
  const list = relayListOf(one);
  const device = await withKeys(await openDevice(list));
  await joinCommunity(device);
  for (const url of [home, one] as const) at(url).clear();
  // Only the relay list is put back. Without it the sync would already fail for lack of a relay
  // list and never get to the communities.
  at(one).add(list);
  await expect(syncNow(device)).rejects.toThrow('Your complete community list did not reach the account relays');
  await expect(publishRelayList(device, entriesOf(two))).rejects.toThrow('A known community list was absent');
});

test('syncNow rejects if the relays have lost the newer DM relays, or if no relay accepts a record', async () => {
  const list = relayListOf(one);
  at(one).add(list, edition(DM_RELAYS, [['relay', one]]));
  const device = await withKeys(await openDevice(list));
  // The relay has an older edition of this list, dated 1,000, so the newer one must have been
  // lost. A list of which the relays have no edition at all is published instead, like the follows
  // below.
  await device.store.event(edition(DM_RELAYS, [['relay', two]], { created_at: 2_000 }));
  await expect(syncNow(device)).rejects.toThrow(`A newer local setup record (kind ${DM_RELAYS}) has no retained`);

  // With 3,000 the relay has the newest edition again. That removes the first obstacle, and the
  // refused follow list becomes the reason for the failure.
  at(one).add(edition(DM_RELAYS, [['relay', one]], { created_at: 3_000 }));
  await device.store.event(edition(FOLLOWS, [['p', 'kept']]));
  at(one).script({ refuseEvents: ({ kind }) => (kind === FOLLOWS ? 'blocked: no' : undefined) });
  await expect(syncNow(device)).rejects.toThrow(`No relay accepted setup record kind ${FOLLOWS}`);
});

test('pullLatest restores only public lists if the signer can’t decrypt', async () => {
  const list = relayListOf(one);
  at(one).add(list, edition(DM_RELAYS, [['relay', two]]), edition(SEARCH_RELAYS, [['relay', two]]));
  const device = await openDevice(list);
  // A signer without nip44 can sign but not decrypt.
  const signer: Signer = {
    getPublicKey: async () => pubkey,
    signEvent: (template) => user.signer.signEvent(template),
  };
  const plain = { ...device, user: { ...user, signer } };
  // The two records are the relay list and the DM relays. The search relays are left out, as that
  // list may have an encrypted part.
  expect(await pullLatest(plain)).toMatchObject({ publicOnly: true, records: 2 });
  const stored = await device.store.query([{ authors: [pubkey], kinds: [SEARCH_RELAYS, DM_RELAYS] }]);
  expect(stored.map(({ kind }) => kind)).toEqual([DM_RELAYS]);
});

// All required relays must answer, and more than half of the others. Two of three suffice in the
// second row; in the third all the others answer but the required one doesn't. Without others the
// required ones are enough, but with neither kind nothing is confirmed.
test.each([
  [[one], [one], [two, three, four], false],
  [[one, two, three], [one], [two, three, four], true],
  [[two, three, four], [one], [two, three, four], false],
  [[one], [one], [one], true],
  [[one], [one], [], true],
  [[one], [], [], false],
])(
  'confirmsAbsence with answers of %s, if %s must answer and a majority of %s',
  (answered, required, others, isConfirmed) => expect(confirmsAbsence(answered, required, others)).toBe(isConfirmed),
);

test('followSiteRelays moves an account to the site’s new relays while a former relay answers', async () => {
  const former = [one, two];
  const settings = {
    appRelays: former,
    dmRelays: former,
    searchRelays: [four],
    useAppRelays: true,
    useUserRelays: false,
  };
  const device = await withKeys(await openDevice(undefined, settings));
  // As long as the site's relays are the same there is nothing to follow. Asked with other relays
  // below, it returns the former ones until the move is done.
  expect(await formerSiteRelays(pubkey, former)).toBeUndefined();
  const profile = edition(0, [], { content: '{"name":"Ana"}' });
  // The first set equals the site's former relays, as if never changed by the user; the second
  // differs from it. The move must replace the one and keep the other.
  const [asSignedUp, chosen] = [former, [two]].map((urls) => urls.map((url) => ['relay', url]));
  at(two).add(profile, edition(MUTES, [['p', 'crane']]), relayListOf(...former));
  at(two).add(edition(DM_RELAYS, asSignedUp!), edition(SEARCH_RELAYS, chosen!));
  const communityId = await joinCommunity(device);
  // All the records were added to relay two, so one former relay that answers is enough for the
  // move.
  at(one).script({ down: true });

  expect(await formerSiteRelays(pubkey, [three])).toEqual(former);
  await followSiteRelays(device, former, [three]);
  expect(await formerSiteRelays(pubkey, [three])).toBeUndefined();
  // Settings that matched the former relays now name the new one. The search relay differed from
  // them and stays.
  expect(device.settings.getConfig()).toMatchObject({
    appRelays: [three],
    dmRelays: [three],
    searchRelays: [four],
    useUserRelays: false,
  });
  at(two).script({ down: true });
  // Equal to the whole event, id and signature included: the profile is copied, not signed anew.
  expect(newestOn(three, 0)).toEqual(profile);
  expect(newestOn(three, MUTES)?.tags).toEqual([['p', 'crane']]);
  expect(newestOn(three, RELAY_LIST)?.tags).toEqual([['r', three]]);
  expect(relayTagUrls(newestOn(three, DM_RELAYS)?.tags ?? [])).toEqual([three]);
  expect(newestOn(three, SEARCH_RELAYS)?.tags).toEqual(chosen);
  // The device is new and asks relay three alone, so the community list must have moved along with
  // the other records.
  const communities = await syncCommunityList({ ...(await openDevice(undefined)), relays: [three] });
  expect(communities.list.entries.map(({ community_id }) => community_id)).toEqual([communityId]);
});
