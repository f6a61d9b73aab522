import 'fake-indexeddb/auto';
import { expect, test } from 'vitest';
import type { EventId } from '#src/core/contracts/ids.ts';
import type { CommunityChannel, OpenedRumorRow, PlainRumor } from '#src/community/protocol/types.ts';
import { ChannelFixture, newMember } from '#src/community/sync/channel.fixture.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { readDialogs } from './read-dialogs.ts';

const general = new ChannelFixture();
const [ann, stranger] = [newMember(), newMember()];

function entry(says: Record<string, unknown>, at: number): PlainRumor {
  const content = JSON.stringify({ app: 'app.ostrel.dialogs.v1', community: general.communityIdHex, ...says });
  const rumorId = `${at}`.padStart(64, '0') as EventId;
  return { rumorId, author: stranger.pubkey, kind: 30_078, content, tags: [], ms: at, createdAt: at };
}

/** A dialog of the stranger's that goes on in the thread of a message. */
async function dialogUnder({ rumorId }: OpenedRumorRow, title: string, at: number): Promise<PlainRumor[]> {
  const dialogId = `${at}`.padStart(64, 'd');
  const dialog = { id: dialogId, title, messages: [], topicIds: [], tags: [] };
  const anchor = { id: rumorId, source: general.idHex };
  const proof = general.wrap(await general.seal(title));
  return [entry({ type: 'dialog', dialog }, at), entry({ type: 'anchor', dialogId, anchor, proof }, at + 1)];
}

test('of people whom nobody knows those dialogs stay in which members have written at that time', async () => {
  const say = (text: string, from = stranger) => general.row(text, { from });
  const [roofs, junk, late, ofAnn] = [
    await say('Roofs?'),
    await say('junk'),
    await say('late'),
    await say('mine', ann),
  ];
  const answerTo = ({ rumorId }: OpenedRumorRow, epoch: bigint) => {
    const tags = [
      ['E', rumorId],
      ['e', rumorId],
    ];
    return general.row('An answer', { kind: 1111, from: ann, epoch, tags });
  };
  const answers = [await answerTo(roofs, 0n), await answerTo(late, 1n)];
  await ingestChannelMessages(general.communityIdHex, [roofs, junk, late, ofAnn, ...answers]);
  const doubtful = [
    ...(await dialogUnder(roofs, 'Roofs', 10)),
    ...(await dialogUnder(junk, 'Nobody was there', 20)),
    ...(await dialogUnder(late, 'Answered only under the present key', 30)),
    ...(await dialogUnder(ofAnn, "Under somebody else's message", 40)),
  ];
  const channels = [general.channel(0n, 1n)] as unknown as CommunityChannel[];
  const { entries, provenAnchors } = await readDialogs(
    general.communityIdHex,
    channels,
    [],
    doubtful,
    ({ author, epoch }) => author === ann.pubkey && epoch === 0n,
  );
  expect(entries.map(({ rumor }) => rumor)).toEqual(doubtful.slice(0, 2));
  expect(provenAnchors.size).toBe(1);
});

test('a thread without its first message is believed, and whoever deletes that takes it out of their entry', async () => {
  const dialogId = 'd'.repeat(64);
  const anchor = { id: 'e'.repeat(64), source: general.idHex };
  const seal = await general.seal('Secret', { from: stranger });
  const proof = general.wrap(seal);
  const full = entry({ type: 'anchor', dialogId, anchor, proof }, 1);
  const empty = entry({ type: 'anchor', dialogId, anchor, proof: { ...proof, content: '' } }, 2);
  const read = (...rumors: PlainRumor[]) =>
    readDialogs(general.communityIdHex, [general.channel(0n)] as unknown as CommunityChannel[], rumors);
  expect((await read(full, empty)).entries.map(({ rumor }) => rumor)).toEqual([empty]);
  expect([...(await read(full, empty)).provenAnchors]).toEqual([empty.rumorId]);
});
