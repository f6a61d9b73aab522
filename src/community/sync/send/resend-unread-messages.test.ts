import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { nowSeconds } from '#src/core/clock.ts';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { openChatBatch } from '../opening/open-chat-batch.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { getOutboxEntry } from '../outbox/channel-outbox.ts';
import { assembleChatRows } from '../rows/assemble-chat-rows.ts';
import { SenderFixture } from './channel-sender.fixture.ts';
import { resendUnreadMessages } from './resend-unread-messages.ts';
import { sendChannelMessage } from './send-channel-message.ts';

let relay: TestRelay;
let fixture: SenderFixture;
beforeEach(async () => {
  relay = await startTestRelay();
  fixture = new SenderFixture([relay.url]);
  await fixture.open();
});
afterEach(async () => {
  await fixture.pool.close();
  await relay.close();
});

/** What a member reads who has only the community's current root. */
async function readUnder({ community, state }: { readonly community: Community } & Pick<SenderFixture, 'state'>) {
  const newest = { ...community, heldRoots: community.heldRoots.slice(0, 1) };
  const rows = await openChatBatch(relay.events, buildCommunityChannelList(newest, state)[0]!);
  return rows.toSorted((a, b) => a.ms - b.ms);
}

const newRoot = { key: randomKey32(), refounder: new SenderFixture([]).owner.pubkey };

test('messages written under a key after its end are sent again once, with their reactions', async () => {
  const { channel, community, state } = fixture;
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'Too late' });
  await sendChannelMessage(fixture.sender(), { kind: 7, content: '+', target: rumorId });
  await expect.poll(() => relay.events.length).toBe(2);

  const moved = withNewRoot(community, { ...newRoot, epoch: 1n }, nowSeconds() - 60);
  const sender = { ...fixture.sender(), community: moved, lostRoot: undefined };
  expect(await resendUnreadMessages(sender)).toBe(2);
  expect(await resendUnreadMessages(sender)).toBe(0);
  await expect.poll(() => relay.events.length).toBe(4);
  const [message, reaction] = await readUnder({ community: moved, state });
  expect(message).toMatchObject({ content: 'Too late', epoch: 1n, channelIdHex: channel.idHex });
  expect(reaction?.tags).toContainEqual(['e', message?.rumorId]);
});

test.each([
  ['was already sent under the old key', true],
  ['is still unsent', false],
])('a message written offline during a change of keys appears once if it %s', async (_, hasLeft) => {
  const { community, state } = fixture;
  relay.script({ down: true });
  const writtenMs = (nowSeconds() - 120) * 1000;
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'From the tunnel', ms: writtenMs });
  await expect.poll(() => fixture.shownState(rumorId)).toBe('failed');
  relay.script();
  const stopRecovery = hasLeft ? fixture.recover() : () => {};
  await expect.poll(() => relay.events.length).toBe(hasLeft ? 1 : 0);
  stopRecovery();

  const moved = withNewRoot(community, { ...newRoot, epoch: 1n }, nowSeconds() - 60);
  const sender = { ...fixture.sender(), community: moved, lostRoot: undefined };
  expect(await resendUnreadMessages(sender)).toBe(1);
  expect(await resendUnreadMessages(sender)).toBe(0);
  await expect.poll(() => relay.events.length).toBe(hasLeft ? 3 : 2);
  expect(await readUnder({ community: moved, state })).toContainEqual(
    expect.objectContaining({ content: 'From the tunnel', ms: writtenMs }),
  );
  // Members who still have the old key read the copy under it as well.
  const rows = await openChatBatch(relay.events, buildCommunityChannelList(moved, state)[0]!);
  expect(assembleChatRows(rows, nowSeconds()).messages.map(({ content }) => content)).toEqual(['From the tunnel']);
});

test('a reaction that is sent again under the new key is not also sent under the old one', async () => {
  relay.script({ down: true });
  const { rumorId } = await sendChannelMessage(fixture.sender(), { content: 'From the tunnel' });
  const reaction = await sendChannelMessage(fixture.sender(), { kind: 7, content: '+', target: rumorId });
  await expect.poll(() => getOutboxEntry(reaction.rumorId)?.state).toBe('failed');
  relay.script();
  const moved = withNewRoot(fixture.community, { ...newRoot, epoch: 1n }, nowSeconds() - 60);
  expect(await resendUnreadMessages({ ...fixture.sender(), community: moved, lostRoot: undefined })).toBe(2);
  expect(getOutboxEntry(reaction.rumorId)).toBeUndefined();
});

test('messages under a root that lost are sent again with the same id, for each account', async () => {
  const { community, state } = fixture;
  const neighbour = newMember();
  const user = { method: 'nsec', pubkey: neighbour.pubkey, signer: new SecretKeySigner(neighbour.sk) } as const;
  const senders = [fixture.sender(), fixture.sender({ user, localSecret: neighbour.sk })];
  const sent = [];
  for (const sender of senders) sent.push(await sendChannelMessage(sender, { content: 'To half of them' }));
  await expect.poll(() => relay.events.length).toBe(2);
  const moved = withNewRoot(community, { ...newRoot, epoch: 0n }, 0);
  for (const sender of senders) {
    const present = { ...sender, community: moved, lostRoot: community.root };
    expect(await resendUnreadMessages(present)).toBe(1);
    expect(await resendUnreadMessages(present)).toBe(0);
  }
  await expect.poll(() => relay.events.length).toBe(4);
  expect(await readUnder({ community: moved, state })).toMatchObject(sent.map(({ rumorId }) => ({ rumorId })));
});
