/*
 * Tests reading a guestbook from scripted relays that page slowly or stay silent, with a fake
 * clock in place of minutes of waiting. Before each test, every relay gets the same 40 joins under
 * the device's current root; the last two tests then move to a new root, whose stream starts
 * without them. walkGuestbook fills the store, and loadGuestbookMembers reads the result back. The
 * import below installs an in-memory IndexedDB globally and comes first, so that modules loaded
 * after it find it.
 */
import 'fake-indexeddb/auto';
import { setImmediate as turn } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { buildJoinRumor, buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { openOwnerDevice, type OwnerDevice } from '#src/community/sync/control/owner-device.fixture.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { loadGuestbookMembers } from './guestbook-members.ts';
import { walkGuestbook } from './walk-guestbook.ts';

const MEMBERS = 40;
/** Delay per page: four pages together exceed the time-out for a single one. */
const PAGE_MS = 20_000;

let device: OwnerDevice;

beforeEach(async () => {
  device = await openOwnerDevice(newMember().pubkey);
  const nowMs = Date.now();
  for (let index = 0; index < MEMBERS; index++) {
    // Each join is dated a minute before the previous one, the 40th 39 minutes back, so the second
    // that two pages share holds a single join.
    vi.setSystemTime(nowMs - index * 60_000);
    const { pubkey, sk } = newMember();
    const join = buildJoinRumor(pubkey, Date.now());
    const stream = currentGuestbookStreamKey(device.community);
    const wrap = await wrapGuestbookRumor(join, stream, new SecretKeySigner(sk));
    for (const relay of device.relays) relay.add(wrap);
  }
  // Follows the wrapping, which needs its own dates. Only these four are faked: outcomeOf depends
  // on real event loop turns between its steps.
  vi.useFakeTimers({ now: nowMs, toFake: ['Date', 'performance', 'setTimeout', 'clearTimeout'] });
  for (const relay of device.relays) relay.script({ maxEvents: 10, delayMs: PAGE_MS });
});
afterEach(async () => {
  // Real timers return first, so that closing can't wait on a clock that nobody advances any more.
  vi.useRealTimers();
  await device.close();
});

/** Advances the fake clock until the task has settled. In between, gives sockets and the store real time to work. */
async function outcomeOf(task: Promise<boolean>): Promise<boolean> {
  // `undefined` means pending, so a result of `false` ends the loop too.
  let outcome: boolean | undefined;
  void task.then((value) => (outcome = value));
  while (outcome === undefined) {
    // A page of 20 s takes 200 of these steps, a poll by walkGuestbook 10.
    await vi.advanceTimersByTimeAsync(100);
    for (let count = 0; count < 5; count++) await turn();
  }
  return outcome;
}

test('walkGuestbook reads all pages of one slow relay, and reports the number of members', async () => {
  const counts = new Set<number>();
  // Polls repeat the same count until another page arrives. The set keeps each count once, in
  // order of arrival; the 0 comes from polls before the first page.
  const onProgress = (count: number) => void counts.add(count);
  expect(await outcomeOf(walkGuestbook(device.pool, device.community, { onProgress }))).toBe(true);
  // Each page repeats the last second of the previous one.
  expect([...counts]).toEqual([0, 10, 19, 28, 37, MEMBERS]);
  // Only one relay is read to the end, however long that takes.
  const requests = device.relays.map(({ received }) => received.filter(([type]) => type === 'REQ').length);
  // Sorted, because either relay may be the one read to the end. Its 5 requests match the pages:
  // 10 + 9 + 9 + 9 + 3 new joins make 40.
  expect(requests.toSorted((a, b) => a - b)).toEqual([2, 5]);
});

test('walkGuestbook stops early on the “enough” signal, and returns false for a silent relay', async () => {
  const enough = new AbortController();
  // Polls before the first page report 0, which mustn't end the walk.
  const onProgress = (count: number) => count > 0 && enough.abort();
  const wait = { enough: enough.signal, onProgress };
  expect(await outcomeOf(walkGuestbook(device.pool, device.community, wait))).toBe(true);
  for (const relay of device.relays) relay.script({ silent: true });
  // Passes no `enough`, since the signal aborted above would make the result true again.
  expect(await outcomeOf(walkGuestbook(device.pool, device.community))).toBe(false);
});

test('members missing from an incomplete snapshot are found in the previous root’s guestbook', async () => {
  const [owner, ann] = [newMember(), newMember()];
  const root = { epoch: 1n, key: randomKey32(), refounder: owner.pubkey };
  const community = withNewRoot(device.community, root, Math.floor(Date.now() / 1_000));
  // A list of this length is split into two parts.
  const listed = Array.from({ length: 401 }, () => ann.pubkey);
  // Only the first part is sent, so the snapshot can't become whole and walkGuestbook has to turn
  // to former guestbooks.
  const [part] = buildSnapshotRumors(owner.pubkey, listed, 'ab'.repeat(32), Date.now());
  const wrap = await wrapGuestbookRumor(part!, currentGuestbookStreamKey(community), new SecretKeySigner(owner.sk));
  device.relays[0].add(wrap);
  expect(await outcomeOf(walkGuestbook(device.pool, community))).toBe(true);
  const state = controlStateWith({ ownerHex: owner.pubkey });
  // The 40 joins exist only under the previous root, so this size can't be reached without reading
  // its guestbook.
  expect((await loadGuestbookMembers(community, state)).size).toBe(1 + MEMBERS);
});

test('stopping early keeps the members in the current root’s snapshot, despite many later joins', async () => {
  const [owner, ann] = [newMember(), newMember()];
  const nowMs = Date.now();
  const foundedMs = nowMs - 86_400_000;
  const root = { epoch: 1n, key: randomKey32(), refounder: owner.pubkey };
  const community = withNewRoot(device.community, root, Math.floor(foundedMs / 1_000));
  const stream = currentGuestbookStreamKey(community);
  const write = async (atMs: number, sk: Uint8Array, rumor: Parameters<typeof wrapGuestbookRumor>[0]) => {
    vi.setSystemTime(atMs);
    const wrap = await wrapGuestbookRumor(rumor, stream, new SecretKeySigner(sk));
    for (const relay of device.relays) relay.add(wrap);
  };
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey, ann.pubkey], 'ab'.repeat(32), foundedMs);
  // The snapshot is almost a day older than the joins. With pages of 10 from the newest back, it
  // would come last, as entry 41, so after an early stop it has to be fetched separately, by
  // readPresentList.
  await write(foundedMs + 600_000, owner.sk, list!);
  for (let index = 0; index < MEMBERS; index++) {
    const { pubkey, sk } = newMember();
    await write(nowMs - index * 60_000, sk, buildJoinRumor(pubkey, nowMs - index * 60_000));
  }
  // The last write left the clock 39 minutes back.
  vi.setSystemTime(nowMs);
  const enough = new AbortController();
  const onProgress = (count: number) => count > 0 && enough.abort();
  expect(await outcomeOf(walkGuestbook(device.pool, community, { enough: enough.signal, onProgress }))).toBe(true);
  const members = await loadGuestbookMembers(community, controlStateWith({ ownerHex: owner.pubkey }));
  expect(members).toContain(ann.pubkey);
  // A full walk would have found all 40 joins, so a smaller number shows that this one did stop
  // early.
  expect(members.size).toBeLessThan(MEMBERS);
});
