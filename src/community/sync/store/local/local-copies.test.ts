import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { beforeEach, expect, test, vi } from 'vitest';
import { sleep } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { ChannelId, CommunityId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { cachedAttachmentUrl, rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { readFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { PLAIN_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { ChannelFixture } from '../../channel.fixture.ts';
import { communityStore, toUnsignedEvent } from '../community-store.ts';
import { ingestChannelMessages } from '../ingest-channel-messages.ts';
import { subscribeChannelRumors } from '../live-rows.ts';
import { cacheSeals, forgetCachedSeals, getCachedSeal } from '../seal-cache.ts';
import { collectMediaRefs } from './media-refs.ts';
import { decryptContentOnce, forgetDecryptedPlaintext, getDecryptedPlaintext } from '#src/core/store/plaintext-memo.ts';
import { onEventsPurged, purgeEventLocally } from './purge-event.ts';
import { redactAuthorInQueryCache } from './query-cache-scrub.ts';
import {
  consumeSnapshotSeed,
  persistTimelineSnapshot,
  prewarmTimelineSnapshot,
  resetTimelineSnapshots,
} from './timeline-snapshots.ts';
import { clearChannelSnapshots } from './purge-snapshots.ts';

const viewer = 'a1'.repeat(32) as Pubkey;
const channelIdHex = 'c1'.repeat(32) as ChannelId;
const queryKey = ['channel', channelIdHex];
const rowOf = (index: number, fields: Partial<OpenedRumorRow> = {}) =>
  ({
    rumorId: index.toString(16).padStart(64, '0') as EventId,
    author: viewer,
    kind: 9,
    content: `message ${index}`,
    tags: [],
    ms: index,
    createdAt: 0,
    channelIdHex,
    epoch: 2n,
    wrapId: 'f'.repeat(64) as EventId,
    seal: {},
    ...fields,
  }) as OpenedRumorRow;

beforeEach(() => {
  setActivePubkey(viewer);
  resetTimelineSnapshots();
});

test('the next visit shows the channel’s last rows from a snapshot, and refetches them immediately', async () => {
  const rows = Array.from({ length: 60 }, (_, index) => rowOf(index));
  await persistTimelineSnapshot(viewer, channelIdHex, [...rows, rowOf(99, { wrapId: '' as EventId })]);
  const queryClient = new QueryClient();
  await prewarmTimelineSnapshot(queryClient, viewer, channelIdHex, queryKey);
  const seeded = queryClient.getQueryData<OpenedRumorRow[]>(queryKey);
  expect(seeded?.map(({ ms }) => ms)).toEqual(rows.slice(20).map(({ ms }) => ms));
  expect(seeded?.[0]).toMatchObject({ epoch: 2n, content: 'message 20' });
  expect(queryClient.getQueryState(queryKey)?.dataUpdatedAt).toBeLessThan(Date.now() - 50_000);
  expect([1, 2].map(() => consumeSnapshotSeed(viewer, channelIdHex))).toEqual([true, false]);
});

test('thousands of reactions and deletions by strangers displace no message and no valid deletion', async () => {
  const [first, second, deleted] = [rowOf(1), rowOf(2), rowOf(3)];
  const about = (row: OpenedRumorRow, index: number, fields: Partial<OpenedRumorRow>) =>
    rowOf(index, { kind: 7, content: '👍', tags: [['e', row.rumorId]], ...fields });
  const crowd = (row: OpenedRumorRow, from: number, kind: number) =>
    Array.from({ length: 3_000 }, (_, index) =>
      about(row, from + index, { author: `b${index % 80}`.padEnd(64, '0') as Pubkey, content: `${index}`, kind }),
    );
  const edit = about(first, 4, { kind: 3302, content: 'edited' });
  const reaction = about(first, 5, { content: 'withdrawn' });
  const corrections = [edit, about(deleted, 6, { kind: 5 }), reaction, about(reaction, 7, { kind: 5 })];
  const rows = [first, second, deleted, ...corrections, ...crowd(second, 10, 7), ...crowd(deleted, 4_000, 5)];
  await persistTimelineSnapshot(viewer, channelIdHex, rows);
  const queryClient = new QueryClient();
  await prewarmTimelineSnapshot(queryClient, viewer, channelIdHex, queryKey);
  const seeded = queryClient.getQueryData<OpenedRumorRow[]>(queryKey) ?? [];
  const shown = seeded.filter(({ author, kind }) => author === viewer && kind !== 5);
  expect(shown.map(({ content }) => content)).toEqual(['message 1', 'message 2', 'edited']);
});

test('only the 40 most recent channels keep a snapshot, and a cleared snapshot is empty', async () => {
  const idOf = (index: number) => index.toString(16).padStart(64, 'd') as ChannelId;
  for (let index = 0; index < 41; index++) {
    await persistTimelineSnapshot(viewer, idOf(index), [rowOf(index, { channelIdHex: idOf(index) })]);
  }
  const snapshot = (index: number) => readFolded(`t2-timeline-snap:${viewer}:${idOf(index)}`);
  expect([await snapshot(0), await snapshot(1)]).toEqual([undefined, [expect.anything()]]);
  await clearChannelSnapshots(idOf(1));
  expect(await snapshot(1)).toEqual([]);
});

test('concurrent callers share a decryption, and a text forgotten in the meantime is not cached', async () => {
  const event = { id: 'one', content: 'abc' };
  const decrypt = vi.fn<(suffix: string, text: string) => Promise<string>>(async (suffix, text) => text + suffix);
  const [first, second] = [decryptContentOnce('!', event, decrypt), decryptContentOnce('!', event, decrypt)];
  expect([await first, await second]).toEqual(['abc!', 'abc!']);
  expect(decrypt).toHaveBeenCalledTimes(1);
  const late = decryptContentOnce('!', { ...event, id: 'two' }, decrypt);
  forgetDecryptedPlaintext('two');
  await late;
  expect([getDecryptedPlaintext('one'), getDecryptedPlaintext('two')]).toEqual(['abc!', undefined]);
  await expect(
    decryptContentOnce('', { ...event, id: 'three' }, () => Promise.reject(new Error('no'))),
  ).rejects.toThrow();
  expect(await decryptContentOnce('?', { ...event, id: 'three' }, decrypt)).toBe('abc?');
});

test('collectMediaRefs returns all URLs and hashes in a message', () => {
  const [x, inUrl] = ['Ab'.repeat(32), 'cd'.repeat(32)];
  const tags = [
    ['imeta', 'url https://a.example/1', 'thumb https://a.example/t', `x ${x}`, 'fallback https://b.example/1'],
  ];
  const refs = collectMediaRefs(tags, `see (https://c.example/${inUrl}.png).`);
  expect([...refs.urls]).toEqual([
    'https://a.example/1',
    'https://a.example/t',
    'https://b.example/1',
    `https://c.example/${inUrl}.png`,
  ]);
  expect([...refs.hashes].sort()).toEqual([x.toLowerCase(), inUrl]);
});

test('purgeEventLocally removes a message with its edits, and media that no other message shows', async () => {
  const general = new ChannelFixture();
  const [own, shared] = ['https://media.example/own.png', 'https://media.example/shared.png'];
  for (const url of [own, shared]) rememberAttachmentBlob(url, undefined, new Blob(['x']));
  const message = await general.row(`${own} ${shared}`);
  const edit = await general.row('edited', { kind: 3302, tags: [['e', message.rumorId]] });
  const foreign = await general.row(`${shared}`);
  await ingestChannelMessages(general.communityIdHex, [message, edit, foreign]);
  const queryClient = new QueryClient();
  queryClient.setQueryData(['rows'], { pages: [[message, foreign]] });
  const purgedIds: string[][] = [];
  const release = onEventsPurged(async (ids) => purgedIds.push([...ids]));

  await purgeEventLocally(viewer, toUnsignedEvent(message), { queryClient });
  release();
  expect(purgedIds).toEqual([[message.rumorId, edit.rumorId]]);
  expect(queryClient.getQueryData(['rows'])).toEqual({ pages: [[foreign]] });
  expect([cachedAttachmentUrl(own), cachedAttachmentUrl(shared)]).toEqual([undefined, expect.any(String)]);

  // Relays send the message again.
  const handedOut = vi.fn<() => void>();
  const unsubscribe = subscribeChannelRumors(general.idHex, handedOut);
  await ingestChannelMessages(general.communityIdHex, [message]);
  unsubscribe();
  expect(handedOut).not.toHaveBeenCalled();
  expect(await getCachedSeal(general.communityIdHex, message.rumorId)).toBeUndefined();
  expect(await communityStore(general.communityIdHex).query([{}])).toMatchObject([{ id: foreign.rumorId }]);
});

test('redactAuthorInQueryCache removes an author’s texts, and keeps the identity of other data', () => {
  const queryClient = new QueryClient();
  const theirs = {
    pubkey: 'x',
    content: 'rude',
    preview: 'rude',
    tags: [
      ['e', '1'],
      ['q', '2'],
    ],
  };
  const others = [{ pubkey: 'y', content: 'kind' }];
  queryClient.setQueryData(['mixed'], { theirs: [theirs], others, seen: new Set(['x']) });
  redactAuthorInQueryCache(queryClient, 'x', new Set(['e']));
  const data = queryClient.getQueryData<{ others: unknown }>(['mixed']);
  expect(data).toEqual({ theirs: [{ pubkey: 'x', content: '', tags: [['e', '1']] }], others, seen: new Set(['x']) });
  expect(data?.others).toBe(others);
});

test('a seal that is deleted while it is being stored is not restored', async () => {
  const communityIdHex = crypto.randomUUID() as string as CommunityId;
  const seal = { sig: 'f'.repeat(128) } as OpenedRumorRow['seal'];
  const { kv } = getLocalDb();
  vi.spyOn(kv, 'setMany').mockImplementationOnce(async (entries) => {
    await sleep(50);
    await Promise.all(entries.map(({ key, value }) => kv.set(key, value)));
  });
  const [deleted, kept] = [
    rowOf(1, { seal, sealKind: PLAIN_SEAL_KIND }),
    rowOf(2, { seal, sealKind: PLAIN_SEAL_KIND }),
  ];
  const storing = cacheSeals(communityIdHex, [deleted, kept]);
  await forgetCachedSeals([communityIdHex], deleted.rumorId);
  await storing;
  expect(await getCachedSeal(communityIdHex, deleted.rumorId)).toBeUndefined();
  expect(await getCachedSeal(communityIdHex, kept.rumorId)).toEqual(seal);
});
