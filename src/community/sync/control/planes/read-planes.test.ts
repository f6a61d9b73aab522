import 'fake-indexeddb/auto';
import { getEventHash } from 'nostr-tools/pure';
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { nowSeconds, resetClockOffset, setClockOffset, sleep, steadyMs } from '#src/core/clock.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { RelayClient } from '#src/core/contracts/relay.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { communityRekeyScope } from '#src/core/names/wire-scopes.ts';
import { relayWith } from '#src/core/relay/patient-relay.ts';
import { wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { heldAppDataStreamKeys } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { encryptForStream } from '#src/community/protocol/codec/stream-cipher.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { APP_DATA_KIND, PLAIN_SEAL_KIND, STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Epoch, StreamKey } from '#src/community/protocol/types.ts';
import { signWithSecretKey } from '#src/accounts/signers/sign-with-secret-key.ts';
import { type RelayScript, startTestRelay, type TestRelay } from '../../../../../test/network/relay.ts';
import { newMember } from '../../channel.fixture.ts';
import { freshCommunity } from '../../channels/fresh-community.ts';
import { openOwnerDevice, type OwnerDevice } from '../owner-device.fixture.ts';
import { clearKeyWaits, setKeyWait } from '../../keys/keys-known.ts';
import { controlSnapshotIds } from '../../store/control-snapshot-marks.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { ingestPlaneRumors } from '../../store/store-rumors.ts';
import { withNewRoot } from '../../rekey/with-new-root.ts';
import { awaitsKeyCheck, noteKeyCheck, watchForNewKeys } from '../../wire/check-keys.ts';
import { nextKeyStreams } from '../../wire/gather-wire-planes.ts';
import { loadStoredControl } from '../fold-control.ts';
import { controlWriteKey } from '../wrap-control-edition.ts';
import { wrapGuestbookRumor } from '../wrap-guestbook-rumor.ts';
import { controlScopeNames } from './plane-scope.ts';
import { hasControlPlaneQuorum, isControlHidden, isControlPlaneTruncated, showsControl } from './plane-status.ts';
import { readAppDataPlane, readControlPlane, readGuestbookPlane, readMissingControl } from './read-planes.ts';
import { readWholeControlPlane } from './read-whole-control-plane.ts';

const NOW = Math.floor(Date.now() / 1000);
const owner = newMember();
const signer = new SecretKeySigner(owner.sk);

let relays: OwnerDevice['relays'];
let pool: OwnerDevice['pool'];
let community: OwnerDevice['community'];

beforeEach(async () => {
  const device = await openOwnerDevice(owner.pubkey);
  ({ community, pool, relays } = device);
  return device.close;
});

/** Control entries as the owner's device sends them, newest first. */
const writeEditions = (
  count: number,
  at: (index: number) => number = (index) => NOW - index * 60,
): Promise<NostrEvent[]> =>
  Promise.all(
    Array.from({ length: count }, async (_, index) => {
      const streamKey = controlWriteKey(community);
      const metadata = { name: `channel ${index}`, private: false };
      const rumor = buildChannelEdition(randomKey32(), metadata, {
        version: 1,
        actorPubkey: owner.pubkey,
        createdAtSecs: nowSeconds(),
      });
      const seal = await sealStreamRumor(rumor, PLAIN_SEAL_KIND, streamKey, signer);
      const content = encryptForStream(streamKey.convKey, JSON.stringify(seal));
      return signWithSecretKey(
        { kind: STREAM_WRAP_KIND, content, tags: [], created_at: at(index) },
        streamKey.sk,
        streamKey.pk,
      );
    }),
  );
const writeAppData = (into: OwnerDevice['community'], count: number): Promise<NostrEvent[]> =>
  Promise.all(
    Array.from({ length: count }, (_, index) => {
      const content = `${index}`;
      const rumor = buildStreamRumor({ kind: APP_DATA_KIND, content, tags: [], pubkey: owner.pubkey, ms: NOW * 1_000 });
      return wrapGuestbookRumor(rumor, heldAppDataStreamKeys(into)[0]!, signer);
    }),
  );
/** Wraps that can't be decrypted, as anyone may have left them among the others. */
const writeJunk = (
  count: number,
  at: (index: number) => number,
  { pk }: Pick<StreamKey, 'pk'> = controlWriteKey(community),
): NostrEvent[] =>
  Array.from({ length: count }, (_, index) => {
    const wrap = { kind: STREAM_WRAP_KIND, content: `${index}`, tags: [], created_at: at(index), pubkey: pk };
    return { ...wrap, id: getEventHash(wrap), sig: '0'.repeat(128) };
  });
const storedCount = async () => (await loadPlaneRumors(community.idHex, 'control')).length;
const requestsTo = (relay: TestRelay) => relay.received.filter(([type]) => type === 'REQ');

describe('readControlPlane reads back to the first entry', () => {
  const before = (index: number) => NOW - 5_000 - index;
  test.each<[string, number, (index: number) => number, RelayScript]>([
    ['behind several pages of junk', 1_100, (index) => NOW - index, {}],
    ['behind hundreds of events in one second', 560, (index) => NOW - Math.floor(index / 540), {}],
    ['from a relay that limits its answers', 70, (index) => NOW - index * 60, { maxEvents: 20 }],
    ['from a relay that requires a login', 10, (index) => NOW - index, { login: 'streams' }],
  ])('%s', async (_, junkCount, at, script) => {
    relays[0].script(script);
    relays[0].add(...writeJunk(junkCount, at), ...(await writeEditions(3, before)));
    expect(await readControlPlane(pool, community)).toHaveLength(3);
    expect([await storedCount(), isControlPlaneTruncated(community)]).toEqual([3, false]);
  });

  test('behind more events in one second than the relay returns, and reports possible gaps', async () => {
    relays[0].script({ maxEvents: 100 });
    relays[0].add(...writeJunk(110, () => NOW), ...(await writeEditions(3, before)));
    expect(await readControlPlane(pool, community)).toHaveLength(3);
    expect(isControlPlaneTruncated(community)).toBe(true);
  });
});

test.each([500, 1_000])(
  'entries that a limit of %i events may have cut off are requested again from the beginning',
  async (maxEvents) => {
    relays[0].script({ maxEvents });
    // Relays sort events of the same second by id, lowest first.
    const wraps = [...writeJunk(maxEvents + 10, () => NOW), ...(await writeEditions(30, () => NOW))];
    relays[0].add(...wraps);
    await readControlPlane(pool, community);
    expect(isControlPlaneTruncated(community)).toBe(true);
    relays[0].script({ maxEvents: 5_000 });
    await readControlPlane(pool, community);
    expect([await storedCount(), isControlPlaneTruncated(community)]).toEqual([30, false]);
  },
);

test('entries are read completely from a relay that applies its limit to all communities together', async () => {
  relays[0].script({ maxEvents: 50, sharesLimit: true });
  relays[0].add(...(await writeEditions(3, (index) => NOW - 5_000 - index)));
  const others = ['Quay', 'Pier', 'Mole'].map((name) => freshCommunity(name, owner.pubkey, community.relays).community);
  for (const each of others) relays[0].add(...writeJunk(40, (index) => NOW - index, controlWriteKey(each)));
  const [entries] = await Promise.all([community, ...others].map((each) => readControlPlane(pool, each)));
  expect(entries).toHaveLength(3);
});

test('isControlHidden is true for a member if no relay that shows control entries to members answers', async () => {
  const { controlRoot: _, ...member } = community;
  const entries = await writeEditions(2, (index) => NOW - index * 10_000);
  for (const relay of relays) relay.add(...entries);
  relays[1].script({ login: 'streams' });
  const isHiddenAfterReading = async () => {
    await readControlPlane(pool, member);
    await vi.waitFor(() => expect(showsControl(controlScopeNames(member)[1] ?? '')).toBe(false));
    return isControlHidden(member);
  };
  expect(await isHiddenAfterReading()).toBe(false);
  relays[0].script({ closeRequests: 'error: busy' });
  expect(await isHiddenAfterReading()).toBe(true);
  relays[0].script();
  await readMissingControl(pool, member);
  expect(isControlHidden(member)).toBe(false);
});

test('concurrent reads share a request, and later reads request only new entries', async () => {
  const [newest, ...older] = await writeEditions(3, (index) => NOW - index * 10_000);
  relays[0].add(...older, ...writeJunk(1, () => NOW + 86_400)); // dated ahead
  const heard: number[] = [];
  const read = () => readControlPlane(pool, community, { onFresh: (rumors) => heard.push(rumors.length) });
  await Promise.all([read(), read(), readGuestbookPlane(pool, community)]);
  expect(heard).toEqual([2, 2]);
  const before = requestsTo(relays[0]).length;
  relays[0].add(newest!);
  expect(await read()).toHaveLength(1);
  const later = requestsTo(relays[0]).slice(before);
  expect(later[0]?.[2]).toMatchObject({ since: expect.any(Number) });
});

test('entries of a new root count before they are stored, and are not stored after a logout', async () => {
  const root = { epoch: 1n as Epoch, key: new Uint8Array(32).fill(1), refounder: owner.pubkey };
  community = withNewRoot(community, root, NOW);
  relays[0].add(...(await writeEditions(50)));
  const heard: unknown[] = [];
  const hear = async (count: number) => {
    const present = await controlSnapshotIds(community.idHex, controlWriteKey(community).pk);
    const { rumors } = await loadStoredControl(community);
    heard.push([count, present?.size, rumors.length, await storedCount()]);
  };
  const reading = readControlPlane(pool, community, { onFresh: ({ length }) => void hear(length) });
  await vi.waitFor(() => expect(heard).toEqual([[50, 50, 50, 0]]));
  await runExitResets();
  await reading;
  expect([heard.length, await storedCount()]).toEqual([1, 0]);
});

test('app data that waits for new keys delays neither control entries nor other communities', async () => {
  const { community: other } = freshCommunity('Quay', owner.pubkey, community.relays);
  for (const each of [community, other]) relays[0].add(...(await writeAppData(each, 1)));
  relays[0].add(...(await writeEditions(1)));
  let endWait = () => {};
  const wait = new Promise<void>((resolve) => (endWait = resolve));
  setKeyWait(community.idHex, () => wait);
  onTestFinished(clearKeyWaits);
  let isAppDataRead = false;
  const reading = readAppDataPlane(pool, community, {}).then(() => (isAppDataRead = true));
  const first = await Promise.race([readControlPlane(pool, community), sleep(5_000)]);
  const unread = await Promise.race([readAppDataPlane(pool, other, {}), sleep(5_000)]);
  expect([first, unread, isAppDataRead]).toEqual([[expect.anything()], 0, false]);
  endWait();
  await reading;
});

test('a foreground read of app data does not wait for a background read', async () => {
  const [known, ...others] = await writeAppData(community, 2);
  relays[0].add(known!, ...others);
  await ingestPlaneRumors(community.idHex, [openStreamRumor(known!, heldAppDataStreamKeys(community)[0]!)], 'appData');
  const next = withNewRoot(community, { epoch: 1n, key: randomKey32(), refounder: owner.pubkey }, NOW);
  let hold = () => {};
  const isHeld = new Promise<void>((resolve) => (hold = resolve));
  const slowBehind = {
    relay(url: string): RelayClient {
      const relay = pool.relay(url);
      return {
        query: (...request) => relay.query(...request),
        req: (...request) => relay.req(...request),
        event: (...request) => relay.event(...request),
        async queryStrict(filters, options) {
          const isNextPage = filters.some(({ until }) => until !== undefined);
          if (options?.turn !== 'later' || !isNextPage) return relay.queryStrict(filters, options);
          hold();
          return new Promise(() => {});
        },
      };
    },
  };
  void readAppDataPlane(slowBehind, next, { maxAgeMs: 0 });
  await isHeld;
  expect(await Promise.race([readAppDataPlane(slowBehind, next, {}), sleep(5_000)])).toBe(0);
});

test('a background read of the guestbook waits for the check for new keys, control entries do not', async () => {
  relays[0].add(...(await writeEditions(1)), await join(NOW));
  await readControlPlane(pool, community);
  relays[0].add(...(await writeEditions(1)), ...writeJunk(20, () => NOW, nextKeyStreams(community)[0]));
  onTestFinished(watchForNewKeys(pool, [community]));
  await vi.waitUntil(() => awaitsKeyCheck(community.idHex), 5_000);
  const reading = readGuestbookPlane(pool, community, { maxAgeMs: 0 });
  expect(await readControlPlane(pool, community)).toHaveLength(1);
  await sleep(500);
  expect(await loadPlaneRumors(community.idHex, 'guestbook')).toEqual([]);
  // Members who change the keys need everybody who has joined.
  expect(await readGuestbookPlane(pool, community)).toHaveLength(1);
  noteKeyCheck(community.idHex, communityRekeyScope(community.idHex), steadyMs());
  await reading;
});

test('events that a relay sent before it failed are stored when the read ends', async () => {
  const wraps = await writeAppData(community, 50);
  relays[0].add(...wraps);
  let requests = 0;
  relays[0].script({ closeRequests: () => (++requests > 1 ? 'error: busy' : undefined) });
  setKeyWait(community.idHex, () => sleep(2_000));
  onTestFinished(clearKeyWaits);
  expect(await readAppDataPlane(pool, community, {})).toBe(1);
  expect(await loadPlaneRumors(community.idHex, 'appData')).toHaveLength(50);
});

test.each<[string, () => RelayScript]>([
  [
    'if the relay fails early',
    () => {
      let requests = 0;
      return { closeRequests: () => (++requests > 1 ? 'error: busy' : undefined) };
    },
  ],
  ['if all filters share a limit', () => ({ maxEvents: 100, sharesLimit: true })],
])('app data under the current key does not wait for a flood under a former key, %s', async (_, script) => {
  const [former] = heldAppDataStreamKeys(community);
  const root = { epoch: 1n as Epoch, key: new Uint8Array(32).fill(1), refounder: owner.pubkey };
  community = withNewRoot(community, root, NOW - 3_600);
  relays[0].add(...(await writeAppData(community, 3)), ...writeJunk(600, (index) => NOW + 60 + index, former));
  relays[0].script(script());
  await readAppDataPlane(pool, community, {});
  expect(await loadPlaneRumors(community.idHex, 'appData')).toHaveLength(3);
});

test('entries that the device could not store are requested again from each relay that sent them', async () => {
  const wraps = await writeEditions(3);
  for (const relay of relays) relay.add(...wraps);
  const writing = vi.spyOn(IDBObjectStore.prototype, 'add').mockImplementation(() => {
    throw new Error('no room');
  });
  await readControlPlane(pool, community);
  writing.mockRestore();
  await readControlPlane(pool, community);
  for (const relay of relays) expect(requestsTo(relay).at(-1)?.[2]).not.toHaveProperty('since');
  expect(await storedCount()).toBe(3);
});

test('the read progress of one root does not apply to another root of the same epoch', async () => {
  const first = community;
  const underRoot = (fill: number) =>
    withNewRoot(first, { epoch: 1n as Epoch, key: new Uint8Array(32).fill(fill), refounder: owner.pubkey }, NOW);
  const [lost, real] = [underRoot(1), underRoot(2)];
  community = real;
  const wraps = [...(await writeEditions(2, (index) => NOW - index * 10_000)), await join(NOW - 10_000)];
  community = lost;
  relays[0].add(...wraps, ...(await writeEditions(1)), await join(NOW));
  await Promise.all([readControlPlane(pool, lost), readGuestbookPlane(pool, lost)]);
  // Entries from the live subscription arrive first.
  await ingestPlaneRumors(first.idHex, [openStreamRumor(wraps[0]!, controlWriteKey(real))], 'control', {
    refounded: true,
  });
  const recent = { maxAgeMs: 30_000 };
  // Otherwise, these background requests would wait for up to half a minute each.
  const hasty = { relay: (url: string) => relayWith(pool.relay(url), { turn: undefined }) };
  await readControlPlane(hasty, real, recent);
  expect(await storedCount()).toBe(3);
  expect(await readGuestbookPlane(hasty, real, recent)).toHaveLength(1);
});

test('entries are read although another relay is down or has damaged copies', async () => {
  const [edition] = await writeEditions(1);
  relays[0].add({ ...edition!, sig: '0'.repeat(128) });
  expect(await readControlPlane(pool, community)).toEqual([]);
  relays[0].script({ down: true });
  relays[1].add(edition!);
  expect(await readControlPlane(pool, community)).toHaveLength(1);
  expect(hasControlPlaneQuorum(community)).toBe(false);
});

test('entries are stored although another relay sends damaged copies at the same time', async () => {
  const editions = await writeEditions(300);
  const damage = (index: number) => (index % 2 ? { sig: '0'.repeat(128) } : { content: 'another' });
  relays[0].add(...editions.map((edition, index) => ({ ...edition, ...damage(index) })));
  relays[1].add(...editions);
  await readControlPlane(pool, community);
  expect(await storedCount()).toBe(300);
});

test('readWholeControlPlane does not wait for a silent relay once most relays are read to the end', async () => {
  const silent = await startTestRelay();
  onTestFinished(() => silent.close());
  silent.script({ silent: true });
  relays[1].add(...(await writeEditions(1)));
  const three = { ...community, relays: normalizeRelayList([...community.relays, silent.url]) };
  expect(await readWholeControlPlane(pool, three, { graceMs: 50 })).toEqual({ reached: 2, isTruncated: false });
  expect(await storedCount()).toBe(1);
});

test('readWholeControlPlane ends if most relays are silent, but not while one is still sending', async () => {
  const silentMs = 1_000;
  relays[0].add(...(await writeEditions(1)));
  relays[1].script({ silent: true });
  expect(await readWholeControlPlane(pool, community, { silentMs })).toMatchObject({ reached: 1 });

  const holdOlder = ([filter]: readonly NostrFilter[]) => (filter?.until ? sleep(silentMs * 1.5) : undefined);
  relays[1].script({ silent: false, holdRequests: holdOlder });
  relays[1].add(...writeJunk(500, (index) => NOW - index));
  expect(await readWholeControlPlane(pool, community, { silentMs })).toMatchObject({ reached: 2 });
});

/** A join as the member's device sends it, dated at that second. */
async function join(secs: number): Promise<NostrEvent> {
  const member = newMember();
  const streamKey = currentGuestbookStreamKey(community);
  const rumor = buildJoinRumor(member.pubkey, secs * 1000);
  const wrap = await wrapGuestbookRumor(rumor, streamKey, new SecretKeySigner(member.sk));
  return signWithSecretKey({ ...wrap, created_at: secs }, streamKey.sk!, streamKey.pk);
}

describe('the guestbook is read from two relays with few duplicates if the first one lacks', () => {
  const MEMBERS = 60;
  const without = (from: number, to: number) => (all: NostrEvent[]) => [...all.slice(0, from), ...all.slice(to)];
  let sentCount = 0;
  const countingPool = {
    relay: (url: string) => {
      const queryStrict: RelayClient['queryStrict'] = async (filters, options) => {
        const events = await pool.relay(url).queryStrict(filters, options);
        sentCount += events.length;
        return events;
      };
      return { queryStrict } as RelayClient;
    },
  };
  const untilFirstHasAnswered = () => vi.waitUntil(() => sentCount > 0);
  const readCount = async () => (await readGuestbookPlane(countingPool, community)).length;
  beforeEach(() => {
    sentCount = 0;
  });
  afterEach(resetClockOffset);

  test.each<[string, (all: NostrEvent[]) => NostrEvent[], RelayScript, number]>([
    ['nothing', without(0, 0), {}, 1.5],
    ['the newest entries', without(0, 3), {}, 1.6],
    ['all older entries', without(25, MEMBERS), {}, 1.5],
    ['the rest because its connection is cut', without(0, 0), { cutAfter: 15 }, 3],
  ])('%s', async (_, firstHas, script, mostTimes) => {
    const all = await Promise.all(Array.from({ length: MEMBERS }, (__, index) => join(NOW - index * 60)));
    relays[0].add(...firstHas(all));
    relays[1].add(...all);
    relays[0].script({ maxEvents: 10, ...script });
    relays[1].script({ maxEvents: 10, delayMs: 50, holdRequests: untilFirstHasAnswered });
    expect(await readCount()).toBe(MEMBERS);
    expect(sentCount / MEMBERS).toBeLessThan(mostTimes);
  });

  test('an old range, which is added an hour later', async () => {
    const all = await Promise.all(Array.from({ length: MEMBERS }, (_, index) => join(NOW - index * 60)));
    relays[0].add(...without(30, 33)(all));
    relays[1].add(...all);
    relays[0].script({ maxEvents: 10 });
    relays[1].script({ maxEvents: 10, delayMs: 50, holdRequests: untilFirstHasAnswered });
    expect(await readCount()).toBe(MEMBERS - 3);
    setClockOffset(3_700_000);
    expect(await readCount()).toBe(3);
  });
});

test('a foreground read shares the request of a background read on a new device', async () => {
  relays[0].script({ delayMs: 100 });
  relays[0].add(await join(NOW));
  const { pk } = currentGuestbookStreamKey(community);
  const firstRequests = () =>
    requestsTo(relays[0]).filter(([, , filter]) => {
      const { authors, until } = filter as NostrFilter;
      return authors?.includes(pk) && !until;
    });
  const later = readGuestbookPlane(pool, community, { maxAgeMs: 0 });
  await vi.waitFor(() => expect(firstRequests()).toHaveLength(1));
  const answers = await Promise.all([later, readGuestbookPlane(pool, community)]);
  expect(answers.map(({ length }) => length)).toEqual([1, 1]);
  expect(firstRequests()).toHaveLength(1);
});

test('the guestbook is read from where the last read ended, or completely if the device lost it', async () => {
  relays[0].add(await join(NOW));
  let walked = 0;
  const read = () => readGuestbookPlane(pool, community, { onWalked: () => walked++ });
  expect(await read()).toHaveLength(1);
  relays[0].add(await join(NOW));
  expect(await read()).toHaveLength(1);
  expect(walked).toBe(2);
  expect(requestsTo(relays[0]).at(-1)?.[2]).toMatchObject({ since: expect.any(Number) });
  await runExitResets();
  await wipeLocalDatabases();
  expect(await read()).toHaveLength(2);
});
