import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  edition,
  memoryCache,
  newestOn,
  ownTags,
  startAccountNetwork,
  type AccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { QuickReactionsChangedError, saveQuickReactions, type QuickReactionListData } from './quick-reaction-list.ts';
import { parseQuickReactionTags, QUICK_REACTIONS_KIND } from './quick-reaction-tags.ts';

const WAVE = 'https://pictures.example/wave.png';
const list = (created_at: number, ...tags: string[][]) =>
  edition({ kind: QUICK_REACTIONS_KIND, content: 'kept', created_at, tags });

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

test('saveQuickReactions keeps other tags and the content, and is newer than the last edition', async () => {
  const device = await network.openDevice();
  const old = list(4_000_000_000, ['reaction', '🔥'], ['title', 'mine']);
  for (const relay of network.relays) relay.add(old);
  const cache = memoryCache<QuickReactionListData>();
  const reactions = [{ key: '👏' }, { key: ':wave:', url: WAVE, set: '30030:a:b' }];
  await saveQuickReactions(device, cache, { reactions, basis: old.id });
  const saved = newestOn(network.relays, QUICK_REACTIONS_KIND);
  expect(saved).toMatchObject({ content: 'kept', created_at: 4_000_000_001 });
  expect(ownTags(saved)).toEqual([
    ['title', 'mine'],
    ['reaction', '👏'],
    ['reaction', ':wave:', WAVE, '30030:a:b'],
  ]);
  expect(cache.get()?.reactions).toEqual(reactions);
});

test('saveQuickReactions rejects if a relay has an edition that the user has not seen', async () => {
  const device = await network.openDevice();
  const newer = list(2_000, ['reaction', '🌊']);
  network.relays[1].add(newer);
  const cache = memoryCache<QuickReactionListData>();
  const saving = saveQuickReactions(device, cache, { reactions: [{ key: '👏' }], basis: list(1_000).id });
  await expect(saving).rejects.toThrow(QuickReactionsChangedError);
  expect(cache.get()?.reactions).toEqual([{ key: '🌊' }]);
  expect(newestOn(network.relays, QUICK_REACTIONS_KIND)?.id).toBe(newer.id);
});

test('saveQuickReactions rejects if no relay answers', async () => {
  const device = await network.openDevice();
  await Promise.all(network.relays.map((relay) => relay.close()));
  const saving = saveQuickReactions(device, memoryCache<QuickReactionListData>(), { reactions: [], basis: null });
  await expect(saving).rejects.toThrow('Nothing was changed.');
});

test.each([
  [['🔥', WAVE, 'a set'], { key: '🔥', url: WAVE, set: 'a set' }],
  [['🔥', 'http://192.168.0.1/wave.png', 'a set'], { key: '🔥' }],
])('parseQuickReactionTags reads %j as %j, and skips duplicates', (tag, reaction) => {
  const tags = [
    ['reaction', ...tag],
    ['reaction', '🔥', 'https://other.example/'],
    ['reaction', ''],
  ];
  expect(parseQuickReactionTags({ tags })).toEqual([reaction]);
});
