import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { buildMetadataEdition } from '#src/community/protocol/editions/kind-editions.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { openInvite } from '../join/open-invite.ts';
import { openSignedInDevice } from '../signed-in-device.fixture.ts';
import { createInviteLink } from './create-invite-link.ts';
import { revokeInviteLink } from './revoke-invite-links.ts';
import { useInviteUpkeep } from './use-invite-upkeep.ts';

const owner = newMember();

function CommunityScreen({ communityId }: { readonly communityId: string }): null {
  useInviteUpkeep(useCommunity(communityId));
  return null;
}

test('opening a community updates the user’s outdated invite links', async () => {
  const device = await openSignedInDevice({ owner });
  const url = await createInviteLink(device.access());
  const { id, idHex, relays } = device.community;
  const fields = nextEditionFields(await device.state(), id, device.owner.pubkey, idHex);
  await device.writeByHand(device.owner, buildMetadataEdition(id, { name: 'Port', relays }, fields));
  // Normally, the live subscription would trigger this.
  await device.state();
  const nameInLink = async () => (await openInvite(device.pool, parseInviteLink(url)!, relays)).name;
  expect(await nameInLink()).toBe('Harbour');
  const close = showScreen(<CommunityScreen communityId={idHex} />, device.queryClient);
  await vi.waitFor(async () => expect(await nameInLink()).toBe('Port'));
  close();
});

test('opening a community removes the user’s revoked links that it still lists', async () => {
  const device = await openSignedInDevice({ owner });
  const url = await createInviteLink(device.access());
  const countLinks = async () => (await device.state()).liveInviteLinks.size;
  await vi.waitFor(async () => expect(await countLinks()).toBe(1));
  const refuseEvents = ({ kind }: { kind: number }) => (kind === STREAM_WRAP_KIND ? 'error: disk full' : undefined);
  for (const relay of device.relays) relay.script({ refuseEvents });
  await revokeInviteLink(device.access(), { url });
  for (const relay of device.relays) relay.script();
  expect(await countLinks()).toBe(1);
  const close = showScreen(<CommunityScreen communityId={device.community.idHex} />, device.queryClient);
  await vi.waitFor(async () => expect(await countLinks()).toBe(0));
  close();
});
