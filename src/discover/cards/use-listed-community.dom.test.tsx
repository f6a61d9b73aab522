import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, test, vi } from 'vitest';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { listingFromEvent } from '#src/community/admin/listings/listing-events.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { markCommunityDissolved } from '#src/community/sync/control/dissolve-community.ts';
import { useListedCommunity, type ListingStatus } from './use-listed-community.ts';

test('a dissolved community is no longer shown, even if another user has listed it', async () => {
  await openScreenRelay();
  const [owner, organiser] = [newMember(), newMember()];
  signIn(owner);
  const communityId = 'c'.repeat(64) as CommunityId;
  const content = buildInviteLink('https://ostrel.example', newMember().pubkey, new Uint8Array(16), []);
  const source = { id: '', pubkey: organiser.pubkey, kind: 3314, created_at: 0, tags: [], content, sig: '' };
  const listing = listingFromEvent(source)!;
  const queryClient = new QueryClient();
  const bundle = { community_id: communityId, owner: owner.pubkey, creator_npub: organiser.pubkey, name: 'Harbour' };
  queryClient.setQueryDefaults(['discover', 'invite-bundle'], { staleTime: Infinity });
  queryClient.setQueryData(['discover', 'invite-bundle', listing.linkSigner], { ...bundle, channels: [], relays: [] });

  const expectStatus = async (expected: ListingStatus) => {
    let status: ListingStatus | undefined;
    const Card = () => {
      ({ status } = useListedCommunity(listing, { filter: '', needsBoost: false }));
      return null;
    };
    const close = showScreen(<Card />, queryClient);
    await vi.waitFor(() => expect(status).toBe(expected), 5_000);
    close();
  };
  await expectStatus('shown');
  await markCommunityDissolved(queryClient, communityId, 1);
  await expectStatus('dissolved');
});
