import 'fake-indexeddb/auto';
import { useEffect } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import {
  buildChannelEdition,
  buildGrantEdition,
  buildMetadataEdition,
} from '#src/community/protocol/editions/kind-editions.ts';
import { nextEditionFields } from '#src/community/sync/control/next-edition.ts';
import { grantEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { catchUp } from './catch-up.ts';
import { newestControlState } from './community-access.ts';
import { renameChannel } from './channels/change-channel.ts';
import { createChannel } from './channels/create-channel.ts';
import { useCommunityMetadata } from './metadata/use-community-metadata.ts';
import { createRole } from './roles/edits/ranked-edits.ts';
import { useRoles } from './roles/use-roles.ts';
import { openSignedInDevice } from './signed-in-device.fixture.ts';
import { useCommunityChange } from './use-community-change.ts';

function useChanges(communityId: string) {
  const community = useCommunity(communityId);
  return {
    isReady: useControlState(community).data !== undefined,
    updateMetadata: useCommunityMetadata(community).updateMetadata,
    rename: useCommunityChange(community, renameChannel).mutateAsync,
    setMemberRoles: useRoles(community).setMemberRoles,
  };
}
type Changes = ReturnType<typeof useChanges>;

interface CommunityScreenProps {
  readonly communityId: string;
  readonly onDraw: (changes: Changes) => void;
}

function CommunityScreen({ communityId, onDraw }: CommunityScreenProps): null {
  const changes = useChanges(communityId);
  useEffect(() => onDraw(changes));
  return null;
}

test('a change keeps other members’ changes that the device had missed, despite a silent relay', async () => {
  const device = await openSignedInDevice();
  const { owner } = device;
  const { id, idHex, relays } = device.community;
  const { channelIdHex } = await createChannel(device.access(), { name: 'quay' });
  const roleIds: Hex64[] = [];
  for (const name of ['Mate', 'Cook']) {
    roleIds.push(await createRole(device.access(), { name, permissions: 0n, color: 0 }));
  }
  let screen!: Changes;
  const onDraw = (changes: Changes) => void (screen = changes);
  onTestFinished(showScreen(<CommunityScreen communityId={idHex} onDraw={onDraw} />, device.queryClient));
  await vi.waitFor(() => expect(screen.isReady).toBe(true));

  const { pubkey: ana } = newMember();
  const state = await device.state();
  const next = (entity: Parameters<typeof nextEditionFields>[3]) => nextEditionFields(state, id, owner.pubkey, entity);
  const elsewhere = [
    buildMetadataEdition(id, { name: 'Harbour', relays, description: 'By the sea' }, next(id)),
    buildChannelEdition(parseHex32(channelIdHex), { name: 'quay', private: false, topic: 'Ropes' }, next(channelIdHex)),
    buildGrantEdition(id, { member: ana, roleIds: [roleIds[0]!] }, next(grantEntityId(id, parseHex32(ana)))),
  ];
  for (const edition of elsewhere) await device.writeByHand(owner, edition);

  await screen.updateMetadata({ name: 'Port' });
  await screen.rename({ channelIdHex, name: 'pier' });
  device.relays[1].script({ silent: true });
  await screen.setMemberRoles({ member: ana, change: (held) => [...held, roleIds[1]!] });

  device.relays[1].script();
  const { channels, metadata, roster } = await device.state();
  expect(metadata).toMatchObject({ name: 'Port', description: 'By the sea' });
  expect(channels.get(channelIdHex)?.metadata).toMatchObject({ name: 'pier', topic: 'Ropes' });
  expect(roster.grants.find(({ member }) => member === ana)?.roleIds).toEqual(roleIds);
});

test('catchUp asks the relays once for several changes in a row, even if one is silent', async () => {
  const device = await openSignedInDevice();
  const { community, pool } = device.access();
  device.relays[1].script({ silent: true });
  const ask = vi.spyOn(pool, 'relay');
  await catchUp({ community, pool });
  const { length } = ask.mock.calls;
  await catchUp({ community, pool });
  expect([length > 0, ask.mock.calls.length]).toEqual([true, length]);
});

test('catchUp fetches again after a failed attempt, even from slow relays', async () => {
  const device = await openSignedInDevice();
  const access = device.access();
  const { id, relays } = access.community;
  const next = nextEditionFields(await device.state(), id, device.owner.pubkey, id);
  for (const relay of device.relays) relay.script({ closeRequests: 'error: busy' });
  await catchUp(access);
  await device.writeByHand(device.owner, buildMetadataEdition(id, { name: 'Port', relays }, next));
  for (const relay of device.relays) relay.script({ closeRequests: '', delayMs: 2_000 });
  await catchUp(access);
  expect((await newestControlState(access.community)).metadata?.name).toBe('Port');
});
