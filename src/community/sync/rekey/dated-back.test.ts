import 'fake-indexeddb/auto';
import { afterEach, expect, test, vi } from 'vitest';
import { oldKeyRule } from '#src/community/protocol/rules/old-key-rule.ts';
import { deriveGuestbookState } from '../control/derive-guestbook-state.ts';
import { type KeyCommunity, openKeyCommunity } from './key-community.fixture.ts';

const YEAR_MS = 365 * 86_400_000;

let harbour: KeyCommunity;
afterEach(async () => {
  vi.useRealTimers();
  await harbour.close();
});

test('new keys dated a year back hide no earlier messages, also on a new device', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  harbour = await openKeyCommunity();
  const { deviceOf, general, members } = harbour;
  const [owner, mod, bob] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('bob')];
  for (const device of [owner, mod, bob]) await device.join();
  await owner.say(general, 'All that was ever written');
  const now = Date.now();
  vi.setSystemTime(now - YEAR_MS);
  await mod.refound({ keep: Object.values(members).map(({ pubkey }) => pubkey) });
  vi.setSystemTime(now);
  await Promise.all([owner.follow(), bob.follow()]);
  expect(bob.community.rootEpoch).toBe(1n);
  await owner.ban(members.mod.pubkey);

  const phone = await deviceOf('bob');
  phone.enter(bob.community);
  // Imported now, to get the same module instances as the device.
  const { buildCommunityChannelList } = await import('../channels/build-channel-list.ts');
  const { syncChannelRound } = await import('../history/sync-channel-round.ts');
  const { queryChannelPage } = await import('../store/channel-queries.ts');
  const { readGuestbookPlane } = await import('../control/planes/read-planes.ts');
  const { fillGuestbookAddresses } = await import('../store/guestbook-addresses.ts');
  const { loadPlaneRumors } = await import('../store/plane-rumors.ts');
  const { access, community } = phone;
  const channel = buildCommunityChannelList(community, await phone.state()).find(({ idHex }) => idHex === general)!;
  const context = { nostr: access.pool, community, channel };
  await syncChannelRound(context, new AbortController().signal, { bridgePages: 1, olderPages: 1, inBackground: true });
  const rows = await queryChannelPage(community.idHex, general, { limit: 9 });
  expect(rows.map(({ content }) => content)).toEqual(['All that was ever written']);

  await readGuestbookPlane(access.pool, community);
  const guestbook = await fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook'));
  const { given } = deriveGuestbookState(community, guestbook, await phone.state(), undefined, now);
  expect(rows.map((row) => oldKeyRule(community, general, given)?.(row))).toEqual(['overdue']);
});

test('a member who leaves a banned moderator’s root adopts the owner’s date for the old root', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() });
  harbour = await openKeyCommunity();
  const { deviceOf, members } = harbour;
  const [owner, mod, bob] = [await deviceOf('owner'), await deviceOf('mod'), await deviceOf('bob')];
  for (const device of [owner, mod, bob]) await device.join();
  const now = Date.now();
  vi.setSystemTime(now - YEAR_MS);
  await mod.refound({ keep: [members.bob.pubkey] });
  vi.setSystemTime(now);
  await bob.follow();
  expect(bob.community.root).toEqual(mod.community.root);
  await owner.ban(members.mod.pubkey);
  await owner.refound({ exclude: [members.mod.pubkey] });
  await bob.follow();
  // Otherwise, Bob's device would send all his messages again, which everybody else can read.
  expect(bob.community.heldRoots.at(-1)).toEqual(owner.community.heldRoots.at(-1));
});
