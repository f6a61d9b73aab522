import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';
import { blocklistHash } from '#src/core/blocklist/blocklist-entry.ts';
import { refreshBlocklist } from '#src/core/blocklist/blocklist.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { cachedAttachmentUrl, rememberAttachmentBlob } from '#src/core/media/attachment-urls.ts';
import { PURGED_AUTHORS_KEY } from '#src/core/names/kv-prefixes.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { ChannelFixture, newMember } from '../../channel.fixture.ts';
import { queryChannelPage } from '../../store/channel-queries.ts';
import { ingestChannelMessages } from '../../store/ingest-channel-messages.ts';
import { onAuthorPurged } from '../../store/local/purge-author.ts';
import { evictMutedMedia, watchBlockedAuthors } from './blocked-authors.ts';

const [me, troll, ana] = [newMember(), newMember(), newMember()];
const operator = generateSecretKey();
let nowSecs = Math.floor(Date.now() / 1000);

async function setStatus(status: 'blocked' | 'lifted', pubkey: string): Promise<void> {
  vi.stubGlobal('ENV', { BLOCKLIST_AUTHORS: getPublicKey(operator) });
  const tags = Object.entries({ d: blocklistHash(pubkey, 'user'), scope: 'user', v: '1', status });
  const entry = finalizeEvent({ kind: 37_307, created_at: nowSecs++, content: '', tags }, operator);
  const pool = { group: () => ({ query: async () => [entry] }) };
  await refreshBlocklist(pool as unknown as Parameters<typeof refreshBlocklist>[0], { force: true });
}

const eventOf = (pubkey: string, id: string, content = ''): Rumor => ({
  id: id.repeat(64),
  pubkey,
  kind: 1,
  created_at: 1,
  tags: [],
  content,
});

test('a blocked author’s messages are removed from all caches, and an unblocked author is forgotten', async () => {
  const db = getLocalDb();
  const general = new ChannelFixture();
  const tenants = ['main', 'svc:queue', 't2park'].map((id) => db.tenant(id));
  await ingestChannelMessages(general.communityIdHex, [await general.row('rude', { from: troll })]);
  for (const tenant of tenants) await tenant.event(eventOf(troll.pubkey, 'a'));
  await tenants[0]?.event(eventOf(ana.pubkey, 'b'));
  const queryClient = new QueryClient();
  queryClient.setQueryData(authorQueryKey(troll.pubkey), { metadata: { name: 'Troll' } });
  queryClient.setQueryData(
    ['thread'],
    [
      {
        pubkey: troll.pubkey,
        content: 'rude',
        tags: [
          ['p', 'x'],
          ['subject', 'y'],
        ],
      },
    ],
  );
  await db.kv.set(`profile-fresh:${troll.pubkey}`, 1);
  const purgedElsewhere: string[] = [];
  const releases = [
    onAuthorPurged(async (author) => {
      purgedElsewhere.push(author);
      throw new Error('this store is broken');
    }),
    watchBlockedAuthors(me.pubkey, queryClient),
  ];

  await setStatus('blocked', troll.pubkey);
  await vi.waitFor(async () => {
    expect(await tenants[0]?.query([{}])).toMatchObject([{ pubkey: ana.pubkey }]);
    expect(await queryChannelPage(general.communityIdHex, general.idHex, { limit: 5 })).toMatchObject([
      { content: '' },
    ]);
    expect(await db.kv.get(PURGED_AUTHORS_KEY)).toEqual([troll.pubkey]);
  });
  expect(purgedElsewhere).toEqual([troll.pubkey]);
  expect(queryClient.getQueryData(authorQueryKey(troll.pubkey))).toEqual({});
  expect(queryClient.getQueryData(['thread'])).toEqual([{ pubkey: troll.pubkey, content: '', tags: [['p', 'x']] }]);
  for (const parked of tenants.slice(1)) expect(await parked.query([{}])).toHaveLength(1);

  await setStatus('lifted', troll.pubkey);
  await vi.waitFor(async () => expect(await db.kv.get(PURGED_AUTHORS_KEY)).toEqual([]));
  for (const release of releases) release();
});

test('evictMutedMedia removes media of muted users once, and again after they were unmuted', async () => {
  const url = 'https://media.example/a.png';
  await getLocalDb()
    .tenant('main')
    .event(eventOf(ana.pubkey, 'c', url));
  const evict = (...muted: Pubkey[]) => evictMutedMedia(me.pubkey, new Set(muted), new AbortController().signal);
  const remember = () => rememberAttachmentBlob(url, undefined, new Blob(['x']));
  const outcomes: boolean[] = [];
  for (const muted of [[ana.pubkey], [ana.pubkey], [], [ana.pubkey]]) {
    remember();
    await evict(...muted);
    outcomes.push(cachedAttachmentUrl(url) === undefined);
  }
  expect(outcomes).toEqual([true, false, false, true]);
});
