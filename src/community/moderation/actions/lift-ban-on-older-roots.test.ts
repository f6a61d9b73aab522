import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';

test('an unbanned member can join by an invite link from before the ban', async () => {
  const harbour = await openKeyCommunity();
  const mod = await harbour.deviceOf('mod');
  // Imported late, to use the device's module instances.
  const { unbanMember } = await import('./ban-members.ts');
  const { checkNotBanned, readInviteEntries } = await import('#src/community/admin/join/pre-join-checks.ts');
  const { pubkey: eve } = harbour.members.eve;
  const comeByOldLink = async () => checkNotBanned(await readInviteEntries(mod.access.pool, harbour.community), eve);

  await mod.ban(eve);
  await mod.refound({ exclude: [eve] });
  await expect(comeByOldLink()).rejects.toThrow("You're banned");
  await mod.state();
  const rest = { members: [], guestbook: { coalesced: new Map(), data: [] }, keys: {} };
  await unbanMember({ ...mod.access, ...rest, community: mod.community }, eve);
  await comeByOldLink();
  await harbour.close();
});

test.each([
  ['the next', 1n],
  ['a later', 2n],
])('a device follows to the current root, even if the creator of %s one is banned by now', async (_, epoch) => {
  const harbour = await openKeyCommunity();
  const { eve, mod: founder } = harbour.members;
  const [alice, mod, owner] = [
    await harbour.deviceOf('alice'),
    await harbour.deviceOf('mod'),
    await harbour.deviceOf('owner'),
  ];
  const { liftBanOnOlderRoots } = await import('./lift-ban-on-older-roots.ts');
  for (const device of [alice, mod, owner]) await device.join();
  if (epoch > 1n) await owner.refound({});
  await mod.follow();
  await mod.refound({ exclude: [eve.pubkey] });
  await owner.follow();
  await owner.ban(founder.pubkey);
  await owner.state();
  await liftBanOnOlderRoots(owner.access.pool, owner.community, 0);
  await alice.follow();
  expect(alice.community.rootEpoch).toBe(epoch);
  expect(alice.community.root).toEqual(owner.community.root);
  await harbour.close();
});
