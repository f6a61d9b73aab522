import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import { deviceSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { commentTagsFor } from '#src/chat/timeline/fold/message-references.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import type { CommunityChannel, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { queryChannelMessagesByIds } from '#src/community/sync/store/channel-queries.ts';
import { withNewRoot } from '#src/community/sync/rekey/with-new-root.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { readDialogs, writtenThenIn } from './read-dialogs.ts';

const general = new ChannelFixture();
const [ann, stranger, banned] = [newMember(), newMember(), newMember()];

function entry(says: Record<string, unknown>, at: number): PlainRumor {
  const content = JSON.stringify({ app: 'app.ostrel.dialogs.v1', community: general.communityIdHex, ...says });
  const rumorId = `${at}`.padStart(64, '0') as EventId;
  return { rumorId, author: stranger.pubkey, kind: 30_078, content, tags: [], ms: at, createdAt: at };
}

/** A dialog by the stranger that continues in the thread of a message. */
async function dialogUnder({ rumorId }: OpenedRumorRow, title: string, at: number): Promise<PlainRumor[]> {
  const dialogId = `${at}`.padStart(64, 'd');
  const dialog = { id: dialogId, title, messages: [], topicIds: [], tags: [] };
  const anchor = { id: rumorId, source: general.idHex };
  const proof = general.wrap(await general.seal(title));
  return [entry({ type: 'dialog', dialog }, at), entry({ type: 'anchor', dialogId, anchor, proof }, at + 1)];
}

test('a doubtful dialog is kept only if a member replied in it under the keys of that time', async () => {
  const say = (text: string, from = stranger) => general.row(text, { from });
  const [roofs, junk, late, ofAnn] = [
    await say('Roofs?'),
    await say('junk'),
    await say('late'),
    await say('mine', ann),
  ];
  const answerTo = ({ rumorId }: OpenedRumorRow, epoch: bigint, from = ann) => {
    const tags = [
      ['E', rumorId],
      ['e', rumorId],
    ];
    return general.row('An answer', { kind: 1111, from, epoch, tags });
  };
  const answers = [await answerTo(roofs, 0n), await answerTo(late, 1n), await answerTo(junk, 0n, banned)];
  await ingestChannelMessages(general.communityIdHex, [roofs, junk, late, ofAnn, ...answers]);
  const theirs = (await dialogUnder(ofAnn, 'Of a member', 50)).map((one) => ({ ...one, author: ann.pubkey }));
  const dialogId = `${50}`.padStart(64, 'd');
  const claim = { id: dialogId, title: 'Renamed', messages: [], topicIds: [], tags: [] };
  const anchor = { id: junk.rumorId, source: general.idHex };
  const proof = general.wrap(await general.seal('junk', { from: stranger }));
  const doubtful = [
    ...(await dialogUnder(roofs, 'Roofs', 10)),
    ...(await dialogUnder(junk, 'Only a banned member was there', 20)),
    ...(await dialogUnder(late, 'Answered only under the present key', 30)),
    ...(await dialogUnder(ofAnn, "Under somebody else's message", 40)),
    entry({ type: 'dialog', dialog: claim }, 5),
    entry({ type: 'anchor', dialogId, anchor, proof }, 6),
  ];
  const channels = [general.channel(0n, 1n)] as unknown as CommunityChannel[];
  const root = { epoch: 1n, key: randomKey32(), refounder: ann.pubkey };
  const community = withNewRoot(freshCommunity('Harbour', ann.pubkey, []).community, root, deviceSeconds() + 60);
  const given = new Map([ann, banned].map(({ pubkey }) => [pubkey, 1n]));
  const { entries, provenAnchors } = await readDialogs(general.communityIdHex, channels, {
    rumors: theirs,
    doubtful,
    isWrittenThen: writtenThenIn(community, { banned: new Set([banned.pubkey]) }, given),
    mayDelete: () => false,
  });
  expect(entries.map(({ rumor }) => rumor)).toEqual([...theirs, ...doubtful.slice(0, 2)]);
  expect(provenAnchors.size).toBe(2);
});

const channels = [general.channel(0n)] as unknown as CommunityChannel[];
const signedNothing = await general.seal('');
const readAs = (staff: string, ...rumors: readonly PlainRumor[]) =>
  readDialogs(general.communityIdHex, channels, { rumors, mayDelete: (member) => member === staff });

test('an emptied anchor is valid if the message’s author or staff emptied it', async () => {
  const dialogId = 'd'.repeat(64);
  const said = await general.row('Secret', { from: stranger });
  const proof = general.wrap(await general.seal('Secret', { from: stranger }));
  const anchor = { id: said.rumorId, source: general.idHex };
  const full = entry({ type: 'anchor', dialogId, anchor, proof }, 5);
  const emptied = (at: number, by = stranger) => ({
    ...entry({ type: 'anchor', dialogId, anchor, proof: { ...proof, content: '' } }, at),
    author: by.pubkey,
  });
  const leftOf = async (...rumors: PlainRumor[]) =>
    (await readAs(ann.pubkey, ...rumors)).entries.map(({ rumor }) => rumor);
  const [before, after, byStaff, byMember] = [emptied(4), emptied(6), emptied(3, ann), emptied(7, newMember())];
  expect(await leftOf(full, before)).toEqual([full, before]);
  expect(await leftOf(full, byMember)).toEqual([full, byMember]);
  expect(await leftOf(full, after)).toEqual([after]);
  expect([...(await readAs('', after)).provenAnchors]).toEqual([after.rumorId]);

  // A device can receive the message with the entry, and learn only then that staff have deleted it.
  await ingestChannelMessages(general.communityIdHex, [said], { local: true });
  expect([...(await readAs(ann.pubkey, byStaff, byMember)).provenAnchors]).toEqual([byStaff.rumorId]);
  const storedMessages = () => queryChannelMessagesByIds(general.communityIdHex, general.idHex, [said.rumorId]);
  const mayDelete = (member: string) => member === ann.pubkey;
  const doubts = { mayDelete, isStaffDoubtful: async () => true };
  const read = await readDialogs(general.communityIdHex, channels, { rumors: [full, byStaff], ...doubts });
  expect(read.entries.map(({ rumor }) => rumor)).toEqual([byStaff]);
  expect(await storedMessages()).toHaveLength(1);
  expect(await leftOf(full, byStaff)).toEqual([byStaff]);
  expect(await storedMessages()).toEqual([]);
});

test('replies by members who were locked out do not count for answeredAnchors', async () => {
  const dialogId = 'd'.repeat(64);
  const said = [await general.row('First', { from: stranger }), await general.row('Second', { from: stranger })];
  const anchors = said.map(({ rumorId }, at) => {
    const anchor = { id: rumorId, source: general.idHex };
    const proof = { ...general.wrap(signedNothing), content: '' };
    return entry({ type: 'anchor', dialogId, anchor, proof }, 60 + at);
  });
  const answer = async (from: typeof ann) => {
    const tags = ['E', 'e'].map((name) => [name, said[1]!.rumorId]);
    await ingestChannelMessages(general.communityIdHex, [await general.row('Here!', { kind: 1111, from, tags })]);
    const counts = ({ author }: PlainRumor) => author !== banned.pubkey;
    const toRead = { rumors: anchors, counts, mayDelete: () => false };
    return [...(await readDialogs(general.communityIdHex, channels, toRead)).answeredAnchors];
  };
  await ingestChannelMessages(general.communityIdHex, said);
  expect(await answer(banned)).toEqual([]);
  expect(await answer(ann)).toEqual([said[1]!.rumorId]);
});

test('another member cannot anchor a dialog to a deleted message', async () => {
  const deleted = await general.row('Deleted', { from: ann });
  const anchor = { id: deleted.rumorId, source: general.idHex };
  const proof = { ...general.wrap(signedNothing), content: '' };
  const claim = entry({ type: 'anchor', dialogId: 'd'.repeat(64), anchor, proof }, 70);
  const own = { ...entry({ type: 'anchor', dialogId: 'd'.repeat(64), anchor, proof }, 71), author: ann.pubkey };
  const tags = commentTagsFor({ id: deleted.rumorId, pubkey: ann.pubkey, kind: 9, tags: [] });
  await ingestChannelMessages(general.communityIdHex, [await general.row('Why?', { kind: 1111, from: banned, tags })]);
  expect([...(await readAs('', claim, own)).provenAnchors]).toEqual([own.rumorId]);
  expect([...(await readAs(stranger.pubkey, claim)).provenAnchors]).toEqual([claim.rumorId]);
});

test('another member cannot restore an old message by using it as an anchor', async () => {
  const proof = general.wrap(await general.seal('Long gone', { from: ann }));
  const [row] = await openChatBatch([proof], channels[0]!);
  const anchor = { id: row!.rumorId, source: general.idHex };
  const { provenAnchors } = await readAs('', entry({ type: 'anchor', dialogId: 'd'.repeat(64), anchor, proof }, 1));
  expect(provenAnchors.size).toBe(0);
  expect(await queryChannelMessagesByIds(general.communityIdHex, general.idHex, [row!.rumorId])).toEqual([]);
});
