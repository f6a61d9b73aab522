import 'fake-indexeddb/auto';
import { afterAll, expect, test } from 'vitest';
import { buildJoinRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { loadFellowMembers } from './load-fellow-members.ts';

afterAll(closeConnections);

test('loadFellowMembers returns the members of the account’s communities, but no strangers', async () => {
  const relay = await startTestRelay();
  const [me, member, stranger] = [new Person(), new Person(), new Person()];
  const { community } = new InvitedCommunity([relay.url]);
  const key = currentGuestbookStreamKey(community);
  relay.add(await wrapGuestbookRumor(buildJoinRumor(member.pubkey, Date.now() - 60_000), key, member.signer));
  await readGuestbookPlane(me.context().nostr, community);
  const fellows = await loadFellowMembers([community]);
  expect([fellows.has(member.pubkey), fellows.has(stranger.pubkey)]).toEqual([true, false]);
  await relay.close();
});
