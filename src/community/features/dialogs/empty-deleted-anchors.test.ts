import 'fake-indexeddb/auto';
import { expect, onTestFinished, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { Hex64 } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { deletedAnnouncement } from '#src/community/sync/rekey/deleted-announcement.fixture.ts';
import { SenderFixture } from '#src/community/sync/send/channel-sender.fixture.ts';
import { sendChannelMessage } from '#src/community/sync/send/send-channel-message.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { publishAppData } from '../app-data/publish-app-data.ts';
import { holdsMessage } from './anchor-proof.ts';
import { emptyDeletedAnchors } from './empty-deleted-anchors.ts';
import { anchorsAmong, readEntries } from './read-dialogs.ts';

test.each([
  ['is removed after a deletion by a moderator', 'moderator', {}, false],
  ['is kept after a deletion in another channel', 'moderator', { channelId: 'c'.repeat(64) as ChannelId }, true],
  ['is kept if the moderator may have been locked out', 'moderator', { isDoubtful: true }, true],
  ['is always removed after a deletion by its author', 'member', { isDoubtful: true }, false],
] as const)('the first message in the entry of a dialog %s', async (_, by, circumstances, isKept) => {
  const { channelId, isDoubtful }: { readonly channelId?: ChannelId; readonly isDoubtful?: boolean } = circumstances;
  const relay = await startTestRelay();
  const fixture = new SenderFixture([relay.url]);
  onTestFinished(async () => {
    await fixture.pool.close();
    await relay.close();
  });
  await fixture.open();
  const { channel, community, member, owner, pool } = fixture;
  const { localSecret, user } = fixture.sender();
  const people = { member, moderator: newMember() };
  const roleId = 'a'.repeat(64) as Hex64;
  const permissions = PERMISSIONS.MANAGE_MESSAGES;
  const role = { roleId, name: 'Crew', position: 1, permissions, scope: { kind: 'server' }, color: 0 } as const;
  const roster = { roles: [role], grants: [{ member: people.moderator.pubkey, roleIds: [roleId] }] };
  const control = controlStateWith({ ownerHex: owner.pubkey, roster });
  const access = { community, control, localSecret, pool, user };

  const { rumorId, wrap: proof } = await sendChannelMessage(fixture.sender(), { content: 'We need rope' });
  const anchor = { id: rumorId, source: channel.idHex };
  const entry = { type: 'anchor', dialogId: 'd'.repeat(64), anchor, proof };
  await publishAppData(access, APP_DATA.dialogs, entry);
  const tags = [...channelBindingTags(channelId ?? channel.idHex, 0n), ['e', rumorId]];
  const deletion = { kind: DELETION_KIND, content: '', tags, pubkey: people[by].pubkey, ms: nowMs() };
  await communityStore(community.idHex).event(buildStreamRumor(deletion));
  if (isDoubtful) relay.add(deletedAnnouncement(community));

  await emptyDeletedAnchors(access);
  const entries = await readEntries(community.idHex, await loadPlaneRumors(community.idHex, 'appData'));
  expect(anchorsAmong(entries).map(holdsMessage)).toEqual([isKept]);
});
