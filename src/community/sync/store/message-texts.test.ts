import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { deviceSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { ChannelFixture, newMember } from '../channel.fixture.ts';
import { communityStore, toUnsignedEvent } from './community-store.ts';
import { purgeEventLocally } from './local/purge-event.ts';
import { searchChannelMessages } from './message-search.ts';
import { messageTextsOf, watchMessageTexts } from './message-texts.ts';
import { removeStoredRumors, stripAuthorFromStore } from './remove-rumors.ts';

const LONG_AGO = deviceSeconds() - 90 * 86_400;
const MINUTE = 60;

let general: ChannelFixture;
let secret: Rumor;

/** As many messages as an old community has, so that the index stores the older ones in pages. */
beforeEach(async () => {
  general = new ChannelFixture();
  secret = toUnsignedEvent(await general.row('a secret place', { at: LONG_AGO, from: newMember() }));
  const { tags } = toUnsignedEvent(await general.row('any'));
  const others = Array.from({ length: 2_100 }, (_, index): Rumor => {
    const id = index.toString(16).padStart(64, '0');
    const created_at = LONG_AGO + index * MINUTE;
    return { id, pubkey: general.member.pubkey, kind: 9, content: `place-${index}-`, created_at, tags };
  });
  await Promise.all([secret, ...others].map((event) => communityStore(general.communityIdHex).event(event)));
});

afterEach(() => runExitResets());

const startSearching = async () => {
  watchMessageTexts(general.communityIdHex, () => {});
  await messageTextsOf(general.communityIdHex)?.update();
};
const search = async (query: string) => {
  const rows = await searchChannelMessages(general.communityIdHex, [general.idHex], { query, limit: 9 });
  return rows.map(({ content }) => content);
};
const keptOnDevice = async () => JSON.stringify(await getLocalDb().kv.list({ prefix: 't2texts:' }));

test.each([
  ['expired', () => removeStoredRumors(general.communityIdHex, [secret.id])],
  ['removed from this device', () => purgeEventLocally(general.member.pubkey, secret)],
  ['written by a blocked author', () => stripAuthorFromStore(general.communityIdHex, secret.pubkey as Pubkey)],
])('a message that was %s is removed from the search index, in memory and on the device', async (_, forget) => {
  await startSearching();
  expect([await search('secret'), await keptOnDevice()]).toEqual([
    ['a secret place'],
    expect.stringContaining('secret'),
  ]);
  await forget();
  const texts = messageTextsOf(general.communityIdHex);
  expect(texts?.find(({ text }) => text.includes('secret'), 9)).toEqual([]);
  expect(await keptOnDevice()).not.toContain('secret');
  // Restores the former number of events in the store.
  await communityStore(general.communityIdHex).event(
    toUnsignedEvent(await general.row('a new place', { at: LONG_AGO })),
  );
  await texts?.update();
  expect([await search('new'), await search('place-77-')]).toEqual([['a new place'], ['place-77-']]);
});

test('a message that is removed while the search index is built is not indexed', async () => {
  const store = communityStore(general.communityIdHex);
  const query = store.query.bind(store);
  const reading = vi.spyOn(store, 'query').mockImplementation(async (...request) => {
    const found = await query(...request);
    if (found.some(({ id }) => id === secret.id)) {
      reading.mockRestore();
      await stripAuthorFromStore(general.communityIdHex, secret.pubkey as Pubkey);
    }
    return found;
  });
  await startSearching();
  expect(messageTextsOf(general.communityIdHex)?.find(({ text }) => text.includes('secret'), 9)).toEqual([]);
});

test('an edit changes the text by which a message is found, but not the question of a poll', async () => {
  const store = communityStore(general.communityIdHex);
  const texts = [
    ['Pizza', 9],
    ['Pasta', 1068],
  ] as const;
  for (const [text, kind] of texts) {
    const row = await general.row(text, { at: LONG_AGO, kind });
    await store.event(toUnsignedEvent(row));
    const tags = [['e', row.rumorId]];
    await store.event(toUnsignedEvent(await general.row(`${text}? Sushi!`, { at: LONG_AGO + 1, kind: 3302, tags })));
  }
  await startSearching();
  expect(await search('sushi')).toEqual(['Pizza']);
});

test('on the next visit, search finds old messages and those that arrived late', async () => {
  await startSearching();
  await runExitResets();
  expect(messageTextsOf(general.communityIdHex)).toBeUndefined();
  const late = await general.row('a late place', { at: LONG_AGO + MINUTE });
  await communityStore(general.communityIdHex).event(toUnsignedEvent(late));
  await startSearching();
  expect([await search('secret'), await search('late')]).toEqual([['a secret place'], ['a late place']]);
});
