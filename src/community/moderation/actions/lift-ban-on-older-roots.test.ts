import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { openKeyCommunity } from '#src/community/sync/rekey/key-community.fixture.ts';

test('who was banned and let in again can come by an invite link from before the ban', async () => {
  const harbour = await openKeyCommunity();
  const mod = await harbour.deviceOf('mod');
  // The same modules as the device has.
  const { unbanMember } = await import('./ban-members.ts');
  const { checkNotBanned } = await import('#src/community/admin/join/pre-join-checks.ts');
  const { pubkey: eve } = harbour.members.eve;
  const comeByOldLink = () => checkNotBanned(mod.access.pool, harbour.community, eve);

  await mod.ban(eve);
  await mod.refound({ exclude: [eve] });
  await expect(comeByOldLink()).rejects.toThrow("You're banned");
  await mod.state();
  const rest = { members: [], guestbook: { coalesced: new Map(), data: [] }, keys: {} };
  await unbanMember({ ...mod.access, ...rest, community: mod.community }, eve);
  await comeByOldLink();
  await harbour.close();
});
