import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setClockOffset } from '#src/core/clock.ts';
import { APP_ID } from '#src/core/config/build-config.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  type AccountNetwork,
  edition,
  pubkey,
  REFUSES_FUTURE,
  seal,
  startAccountNetwork,
  user,
  YEAR_MS,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { deriveSettingsKeyring } from '#src/accounts/settings/keys/settings-keyring.ts';
import { buildDmIndexBucket, parseDmIndexBucket, parseLegacyDmIndexDocument } from './index-documents.ts';
import { type DmIndexEntry, dmIndexBucketOf, mergeDmIndexEntries } from './index-entries.ts';
import { ingestDmConversationIndex, onDmIndexBucketsChanged, readDmIndexBuckets } from './merged-index.ts';
import { syncDmIndex } from './sync-index.ts';

const hex = (start: string) => start.padEnd(64, '0');
const entry = (key: string, createdAt: number, id = 'a', mine = false) =>
  ({ key, latest: { createdAt, id: hex(id) }, mine }) as DmIndexEntry;
const ANA = hex('a1');
const BO = hex('b2');

test('mergeDmIndexEntries keeps the later entry, and mine is true if either entry had it', () => {
  const merged = mergeDmIndexEntries([[entry(ANA, 5, 'a', true), entry(BO, 9)], [entry(ANA, 5, 'b')]]);
  expect(merged).toEqual([entry(BO, 9), entry(ANA, 5, 'b', true)]);
});

test('mergeDmIndexEntries prefers an entry to one that is dated far in the future', () =>
  expect(mergeDmIndexEntries([[entry(ANA, 4_102_444_800)], [entry(ANA, 5)]])).toEqual([entry(ANA, 5)]));

test.each([
  [
    'too many members',
    Array.from({ length: 33 }, (_, at) => hex(`${at + 10}`))
      .toSorted()
      .join(),
  ],
  ['unsorted members', `${BO},${ANA}`],
  ['a duplicate member', `${ANA},${ANA}`],
  ['upper-case letters', ANA.toUpperCase()],
])('mergeDmIndexEntries ignores an entry whose key has %s', (_, key) =>
  expect(mergeDmIndexEntries([[entry(key, 1)]])).toEqual([]),
);

const inBucket = (bucket: number, count: number) =>
  Array.from({ length: count * 20 }, (_, at) => entry(hex(at.toString(16)), at)).filter(
    ({ key }) => dmIndexBucketOf(key) === bucket,
  );

test('a bucket document is limited in size, and rejected if any part of it is invalid', () => {
  const long = Array.from({ length: 900 }, (_, at) =>
    entry([hex(`a${at + 100}`), hex(`b${at + 100}`), hex(`c${at + 100}`)].toSorted().join(), at),
  );
  const { records } = buildDmIndexBucket(3, [...long, ...inBucket(3, 400)]);
  expect(records.length).toBeLessThanOrEqual(400);
  expect(JSON.stringify(buildDmIndexBucket(3, long)).length).toBeLessThanOrEqual(40_960);
  const larger = { version: 2, bucket: 3, records: mergeDmIndexEntries([inBucket(3, 400)], 300) };
  expect(JSON.stringify(larger).length).toBeGreaterThan(40_960);
  expect(parseDmIndexBucket(JSON.stringify(larger), 3)).toEqual(larger);
  const text = (changes: object) => JSON.stringify({ ...buildDmIndexBucket(3, inBucket(3, 5)), ...changes });
  expect(parseDmIndexBucket(text({}), 3)).toEqual(buildDmIndexBucket(3, inBucket(3, 5)));
  for (const changes of [{ version: 1 }, { bucket: 4 }, { records: inBucket(4, 5) }, { records: [{}] }]) {
    expect(parseDmIndexBucket(text(changes), 3)).toBeUndefined();
  }
  expect(parseLegacyDmIndexDocument(text({ version: 1, deviceId: 'too-few' }))).toBeUndefined();
  expect(() => buildDmIndexBucket(8, [])).toThrow('Invalid DM index bucket');
});

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const keys = { keyring: deriveSettingsKeyring('5a'.repeat(32)), previous: [deriveSettingsKeyring('6b'.repeat(32))] };
async function openDevice() {
  resetKvPrefixMaps();
  const { eventStore, nostr, relays } = await network.openDevice();
  return { pool: nostr, store: await eventStore, user, relays, keys };
}
const known = async () => (await readDmIndexBuckets(pubkey)).flatMap(({ records }) => records.map(({ key }) => key));

test('a new device learns the conversations of other devices, also from older versions', async () => {
  const first = await openDevice();
  const changed: number[] = [];
  const release = onDmIndexBucketsChanged((_, buckets) => changed.push(...buckets));
  expect(await ingestDmConversationIndex(pubkey, [entry(ANA, 5)])).toBe(true);
  expect(await ingestDmConversationIndex(pubkey, [entry(ANA, 5)])).toBe(false);
  expect(changed).toEqual([dmIndexBucketOf(ANA)]);
  release();
  await syncDmIndex(first);

  const bucket = dmIndexBucketOf(BO);
  const legacy = { version: 1, deviceId: 'old-phone', bucket, records: [entry(BO, 3)] };
  const tagsFor = (deviceId: string) => [
    ['d', `${APP_ID}/dm-conversations/${deviceId}/${bucket}`],
    ['t', 'sarvik-dm-conversations'],
  ];
  network.relays[1].add(
    edition({ kind: 30_078, tags: tagsFor('old-phone'), content: await seal(legacy) }),
    // Its content names a different device than its `d` tag.
    edition({ kind: 30_078, tags: tagsFor('new-phone'), content: await seal({ ...legacy, records: [entry(ANA, 9)] }) }),
  );
  const second = await openDevice();
  await syncDmIndex(second);
  expect((await known()).toSorted()).toEqual([ANA, BO].toSorted());
  const countOf = () => network.relays[0].events.length;
  const written = countOf();
  await syncDmIndex(second);
  expect(countOf()).toBe(written);
});

test('a document that cannot be decrypted is not overwritten', async () => {
  const device = await openDevice();
  const { d, signer } = keys.keyring.dmConversations[dmIndexBucketOf(ANA)]!;
  const unreadable = await signer.signEvent({
    kind: 30_078,
    content: 'sealed by a newer build',
    tags: [['d', d]],
    created_at: 5,
  });
  network.relays[0].add(unreadable);
  await ingestDmConversationIndex(pubkey, [entry(ANA, 5)]);
  await syncDmIndex(device);
  expect(network.relays[0].events).toEqual([unreadable]);
});

test('relays that refuse future dates get new conversations although the document is dated a year ahead', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const device = await openDevice();
  const [lax, strict] = network.relays;
  strict.script(REFUSES_FUTURE);
  for (const aheadMs of [YEAR_MS, 0]) {
    setClockOffset(aheadMs);
    await ingestDmConversationIndex(pubkey, [entry(ANA, aheadMs === 0 ? 6 : 5)]);
    await syncDmIndex(device);
  }
  lax.clear();
  await syncDmIndex(await openDevice());
  expect((await readDmIndexBuckets(pubkey)).flatMap(({ records }) => records)).toEqual([entry(ANA, 6)]);
});
