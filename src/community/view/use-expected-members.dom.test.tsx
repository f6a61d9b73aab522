import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { recordSightings, sightingsReady } from '#src/community/sync/store/sightings/sightings.ts';
import { rulesOfChannel } from './use-channel-rules.ts';
import { useExpectedMembers } from './use-expected-members.ts';

test('before the member list is loaded, old messages are shown only by people whom the device has shown before', async () => {
  const [owner, ann, stranger] = [newMember(), newMember(), newMember()];
  const root = { key: randomKey32(), epoch: 1n, refounder: owner.pubkey };
  const community = withNewRoot(freshCommunity('Harbour', owner.pubkey, []).community, root, nowSeconds());
  const general = 'cd'.repeat(32) as ChannelId;
  await sightingsReady();
  recordSightings(community.idHex, general, [[ann.pubkey, 1_000]]);
  let standings: unknown;
  function Channel({ isLoaded }: { readonly isLoaded: boolean }) {
    const guestbook = { timeouts: new Map(), expected: useExpectedMembers(community, isLoaded), nowMs: 0 };
    const { standing } = rulesOfChannel(community, undefined, general, guestbook, undefined);
    standings = [ann, stranger].map(({ pubkey: author }) => standing?.({ author, createdAt: 1, epoch: 0n }));
    return null;
  }
  const screen = createRoot(document.createElement('div'));
  act(() => screen.render(<Channel isLoaded={false} />));
  expect(standings).toEqual(['counts', 'awaited']);
  // If there is no complete list, nobody counts as a stranger.
  act(() => screen.render(<Channel isLoaded />));
  expect(standings).toEqual(['counts', 'counts']);
  act(() => screen.unmount());
});
