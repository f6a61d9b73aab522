import 'fake-indexeddb/auto';
import { afterAll, expect, test } from 'vitest';
import { buildJoinRumor, wrapGuestbookRumor } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { startTestRelay } from '../../../test/network/relay.ts';
import { closeConnections, Person } from '../person.fixture.ts';
import { findSharedCommunities } from './use-shared-communities.ts';

afterAll(closeConnections);

test('a stranger is introduced by a community that both are in', async () => {
  const relay = await startTestRelay();
  const [me, member, stranger] = [new Person(), new Person(), new Person()];
  const { community } = new InvitedCommunity([relay.url]);
  const key = currentGuestbookStreamKey(community);
  relay.add(await wrapGuestbookRumor(buildJoinRumor(member.pubkey, Date.now() - 60_000), key, member.signer));
  await readGuestbookPlane(me.context().nostr, community);
  const shared = await findSharedCommunities([community], [stranger.pubkey, member.pubkey]);
  expect([...shared]).toEqual([[member.pubkey, 'Harbour']]);
  await relay.close();
});
