import 'fake-indexeddb/auto';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { setDatabaseLost } from '#src/core/store/new-database.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { heldGuestbookStreamKeys } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { GUESTBOOK_SNAPSHOT_KIND } from '#src/community/protocol/kinds.ts';
import type { Community, StreamRumor } from '#src/community/protocol/types.ts';
import type { TestRelay } from '../../../../../test/network/relay.ts';
import { type FixtureMember, newMember } from '../../channel.fixture.ts';
import { storedOldKeyRules } from '../../opening/late-rows.ts';
import { withNewRoot } from '../../rekey/with-new-root.ts';
import { loadPlaneRumors } from '../../store/plane-rumors.ts';
import { openOwnerDevice, type OwnerDevice } from '../owner-device.fixture.ts';
import { wrapGuestbookRumor } from '../wrap-guestbook-rumor.ts';
import { formerGuestbooksReady, isGuestbookRead, isSearchStuck, newestUnreadList } from './former-guestbooks.ts';
import { holdBack } from './held-authors.ts';
import { readFormerGuestbooks } from './read-former-guestbooks.ts';
import { readGuestbookPlane } from './read-planes.ts';
import { watchAskedMembers } from './watch-asked-members.ts';

const DAY_MS = 86_400_000;
const NOW_MS = Date.now();
const owner = newMember();
const [ann, early, left, stranger] = [newMember(), newMember(), newMember(), newMember()] as const;

let device: OwnerDevice;
let community: Community;
/** The guestbook addresses of all roots, newest first. */
let addresses: readonly string[];

/**
 * Early and Ann join four days ago. Early is gone by the first key change, after which Left belongs to the members.
 * Left is gone by the last one.
 */
beforeEach(async () => {
  device = await openOwnerDevice(owner.pubkey);
  community = device.community;
  for (const epoch of [1n, 2n, 3n]) {
    const startSecs = Math.floor((NOW_MS - Number(4n - epoch) * DAY_MS) / 1_000);
    community = withNewRoot(community, { epoch, key: randomKey32(), refounder: owner.pubkey }, startSecs);
  }
  const keys = heldGuestbookStreamKeys(community);
  addresses = keys.map(({ pk }) => pk);
  const write = async (at: number, { sk }: FixtureMember, rumor: StreamRumor) => {
    const wrap = await wrapGuestbookRumor(rumor, keys[at]!, new SecretKeySigner(sk));
    for (const relay of device.relays) relay.add(wrap);
  };
  const list = (at: number, ...members: readonly FixtureMember[]) => {
    const pubkeys = [owner, ...members].map(({ pubkey }) => pubkey);
    return write(at, owner, buildSnapshotRumors(owner.pubkey, pubkeys, 'ab'.repeat(32), NOW_MS - at * DAY_MS)[0]!);
  };
  await list(0, ann);
  await list(1, ann, left);
  await list(2, ann, left);
  for (const who of [ann, early]) await write(3, who, buildJoinRumor(who.pubkey, NOW_MS - 4 * DAY_MS));
  return device.close;
});

/** The number of roots whose guestbooks were requested from a relay. */
const askedFor = (relay: TestRelay): number =>
  addresses.filter((address) =>
    relay.received.some(([type, ...rest]) => type === 'REQ' && JSON.stringify(rest).includes(address)),
  ).length;

/** How something is judged that the person wrote under the first root, or under another one. */
async function standingOf({ pubkey: author }: { readonly pubkey: Pubkey }, epoch = 0n, daysAgo = 4) {
  const { given, standingOf: ruleOf } = await storedOldKeyRules(community);
  const row = { author, createdAt: Math.floor(NOW_MS / 1_000) - daysAgo * 86_400, epoch };
  return [ruleOf('cd'.repeat(32) as never)?.(row), given?.isOpen?.(author) ?? false];
}

test('former guestbooks are read from the newest back, only until one names the author', async () => {
  await readGuestbookPlane(device.pool, community);
  expect(await standingOf(ann)).toEqual(['counts', false]);
  expect(device.relays.map(askedFor)).toEqual([1, 1]);

  const stop = watchAskedMembers(device.pool, community);
  expect(await standingOf(left)).toEqual(['counts', true]);
  await vi.waitFor(async () => expect(await standingOf(left)).toEqual(['counts', false]));
  expect(device.relays.map(askedFor)).toEqual([2, 1]);

  // Until all lists have been read, nobody counts as unknown.
  expect(await standingOf(stranger)).toEqual(['counts', true]);
  await vi.waitFor(async () => expect(await standingOf(stranger)).toEqual(['doubtful', false]), 5_000);
  // The guestbook of the first root isn't requested, because it has no member list.
  expect(device.relays.map(askedFor)).toEqual([3, 1]);
  stop();

  const stored = await loadPlaneRumors(community.idHex, 'guestbook');
  const lists = stored.filter(({ kind }) => kind === GUESTBOOK_SNAPSHOT_KIND).toSorted((a, b) => b.ms - a.ms);
  const names = [[owner, ann], [owner, left], [owner]].map((list) => list.map(({ pubkey }) => pubkey));
  expect(lists.map(({ content }) => JSON.parse(content))).toEqual(names);
});

test('a lookup leaves the bulk queue once messages of the author are held back', async () => {
  await readGuestbookPlane(device.pool, community);
  const asked: (string | undefined)[] = [];
  const relay: RelayPool['relay'] = (url) => {
    const client = device.pool.relay(url);
    return {
      ...patientRelay(client),
      queryStrict(filters, options) {
        asked.push(options?.turn);
        // Its turn never comes.
        if (options?.turn) return new Promise((_, reject) => options.signal?.addEventListener('abort', reject));
        return client.queryStrict(filters, options);
      },
    };
  };
  const reading = readFormerGuestbooks({ relay }, community);
  await vi.waitFor(() => expect(asked).toEqual(['bulk']));
  holdBack(community.idHex, left.pubkey, true);
  expect(await reading).toBe(true);
  expect(asked.filter(Boolean)).toEqual(['bulk']);
});

test('a member list missing on one relay is awaited from the other relay, but not forever', async () => {
  await readGuestbookPlane(device.pool, community);
  device.relays[0].script({ maxEvents: 0 });
  device.relays[1].script({ closeRequests: 'error: busy' });
  const stop = watchAskedMembers(device.pool, community);
  expect(await standingOf(left)).toEqual(['counts', true]);
  // From then on, mini-apps decide by dates.
  await vi.waitFor(() => expect(isSearchStuck(community.idHex)).toBe(true), 10_000);
  stop();
  expect(await standingOf(left)).toEqual(['counts', true]);
  device.relays[1].script();
  const isLast = (_: unknown, { epoch }: { readonly epoch: bigint }) => epoch < 2n;
  expect(await readFormerGuestbooks(device.pool, community, isLast)).toBe(true);
  expect(await standingOf(left)).toEqual(['counts', false]);

  device.relays[1].script({ closeRequests: 'error: busy' });
  expect(await standingOf(stranger)).toEqual(['counts', true]);
  await vi.waitFor(async () => expect(await readFormerGuestbooks(device.pool, community)).toBe(true), 20_000);
  expect(await standingOf(stranger)).toEqual(['doubtful', false]);
}, 40_000);

test('a device that was offline during key changes judges late messages like other devices', async () => {
  const { key: root, refounder } = community.heldRoots[2]!;
  const before = { ...community, root, rootEpoch: 1n, refounder: refounder!, heldRoots: community.heldRoots.slice(2) };
  await readGuestbookPlane(device.pool, before);
  await readGuestbookPlane(device.pool, community);
  const stop = watchAskedMembers(device.pool, community);
  // Left already had the next root when writing this under root 1.
  expect(await standingOf(left, 1n, 1.5)).toEqual(['late', true]);
  await vi.waitFor(async () => expect(await standingOf(left, 1n, 1.5)).toEqual(['overdue', false]));
  stop();
});

test('a member list published after its guestbook was read is read once its root is replaced', async () => {
  const { key: root, refounder } = community.heldRoots[1]!;
  const before = { ...community, root, rootEpoch: 2n, refounder: refounder!, heldRoots: community.heldRoots.slice(1) };
  for (const relay of device.relays) relay.script({ maxEvents: 0 });
  await readGuestbookPlane(device.pool, before);
  for (const relay of device.relays) relay.script();
  await readGuestbookPlane(device.pool, community);
  expect(newestUnreadList(community)).toBe(2n);
});

test('after the browser has deleted the database of a page, the next page reads all guestbooks again', async () => {
  setDatabaseLost(true);
  onTestFinished(() => setDatabaseLost(false));
  const isRead = () => isGuestbookRead(community.idHex, { epoch: community.rootEpoch, key: community.root });
  await readGuestbookPlane(device.pool, community);
  expect(isRead()).toBe(true);
  await runExitResets();
  await formerGuestbooksReady(community.idHex);
  expect(isRead()).toBe(false);
});
