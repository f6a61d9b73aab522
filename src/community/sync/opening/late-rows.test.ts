import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import type { ChannelId, EventId } from '#src/core/contracts/ids.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { withNewRoot } from '../rekey/with-new-root.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { lateRowsOfMembers, storedOldKeyRules } from './late-rows.ts';
import { rememberOpenedWrap } from './opened-wraps.ts';

const END_SECS = 1_700_000_000;

test('a late message by a stranger is dropped only once the member list is complete', async () => {
  const [owner, ann, stranger] = [newMember(), newMember(), newMember()];
  const { community: founded, generalChannelId } = freshCommunity('Harbour', owner.pubkey, []);
  const community = withNewRoot(founded, { epoch: 1n, key: randomKey32(), refounder: owner.pubkey }, END_SECS);
  const channel = { idHex: bytesToHex(generalChannelId) as ChannelId };
  const written = [
    ['of a member', ann, 9],
    ['of a stranger', stranger, 9],
    ['taken back', stranger, DELETION_KIND],
  ] as const;
  const wraps = written.map(([content, { pubkey: author }, kind], at) => {
    const id = `${at}`.repeat(64) as EventId;
    const row = { rumorId: id, wrapId: id, author, content, kind, tags: [], createdAt: END_SECS + 9, epoch: 0n };
    const verdict = { reason: 'retired', retiredAt: END_SECS, row: row as unknown as OpenedRumorRow } as const;
    rememberOpenedWrap(id, channel.idHex, verdict);
    return { id };
  });
  const kept = async () => (await lateRowsOfMembers(community, channel, wraps)).map(({ content }) => content);

  // Long member lists are split into parts.
  const names = [owner, ann, ...Array.from({ length: 400 }, () => ann)].map(({ pubkey }) => pubkey);
  const stream = currentGuestbookStreamKey(community);
  for (const part of buildSnapshotRumors(owner.pubkey, names, 'ab'.repeat(32), END_SECS * 1_000)) {
    expect(await kept()).toEqual(['of a member', 'of a stranger', 'taken back']);
    const wrap = await wrapGuestbookRumor(part, stream, new SecretKeySigner(owner.sk));
    await ingestPlaneRumors(community.idHex, [openStreamRumor(wrap, stream)], 'guestbook');
  }
  expect(await kept()).toEqual(['of a member', 'taken back']);
});

test('a late message is kept while a former member list may name its author', async () => {
  const [owner, left] = [newMember(), newMember()];
  const { community: founded, generalChannelId } = freshCommunity('Harbour', owner.pubkey, []);
  const root = (epoch: bigint) => ({ epoch, key: randomKey32(), refounder: owner.pubkey });
  const community = withNewRoot(withNewRoot(founded, root(1n), END_SECS), root(2n), END_SECS);
  const channel = { idHex: bytesToHex(generalChannelId) as ChannelId };
  const id = 'e'.repeat(64) as EventId;
  const row = { rumorId: id, author: left.pubkey, kind: 9, tags: [], createdAt: END_SECS + 9, epoch: 0n };
  const verdict = { reason: 'retired', retiredAt: END_SECS, row: row as unknown as OpenedRumorRow } as const;
  rememberOpenedWrap(id, channel.idHex, verdict);
  const stream = currentGuestbookStreamKey(community);
  const [list] = buildSnapshotRumors(owner.pubkey, [owner.pubkey], 'ab'.repeat(32), END_SECS * 1_000);
  const wrap = await wrapGuestbookRumor(list!, stream, new SecretKeySigner(owner.sk));
  await ingestPlaneRumors(community.idHex, [openStreamRumor(wrap, stream)], 'guestbook');
  expect(await lateRowsOfMembers(community, channel, [{ id }])).toHaveLength(1);
});

test('before the first change of root, no author in a private channel counts as a stranger', async () => {
  const [owner, ann] = [newMember(), newMember()];
  const { community: founded } = freshCommunity('Harbour', owner.pubkey, []);
  const id = randomKey32();
  const priors = [{ key: randomKey32(), epoch: 0n, retiredAt: END_SECS }];
  const community = { ...founded, privateChannels: [{ id, key: randomKey32(), epoch: 1n, name: '', priors }] };
  const { standingOf } = await storedOldKeyRules(community);
  const row = { author: ann.pubkey, createdAt: END_SECS - 9, epoch: 0n };
  expect(standingOf(bytesToHex(id) as ChannelId)?.(row)).toBe('counts');
});
