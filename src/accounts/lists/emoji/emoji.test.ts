import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { edition, pubkey, startAccountNetwork } from '../own/account-device.fixture.ts';
import { readEmojiList } from './emoji-list.ts';
import { emojiPackEmojis, emojiPackImage, emojiPackTitle, newestPackPerCoordinate } from './emoji-pack.ts';

test.each([
  ['the relays answer', undefined, 1, true],
  ['the relays close the request early', { closeRequests: 'error: busy' }, 0, false],
  ['the relays are silent', { silent: true }, 0, false],
])('readEmojiList reports whether its result is conclusive when %s', async (_, behaviour, found, conclusive) => {
  const network = await startAccountNetwork();
  for (const relay of network.relays) {
    relay.add(edition({ kind: 10_030, created_at: 1_000 + found }));
    relay.script(behaviour);
  }
  const { nostr, eventStore, relays } = await network.openDevice();
  const stored = edition({ kind: 10_030, created_at: 1_000 });
  await (await eventStore).event(stored);
  await vi.waitFor(async () =>
    expect(await readEmojiList(nostr, eventStore, pubkey, relays)).toMatchObject({
      event: { created_at: 1_000 + found },
      conclusive,
    }),
  );
  await network.close();
});

test('an emoji pack has a fallback title, ignores an unsafe image and skips emoji without a URL', () => {
  const pack = edition({
    kind: 30_030,
    tags: [
      ['d', 'cats'],
      ['title', ''],
      ['name', 'Cats'],
      ['image', 'javascript:alert(1)'],
      ['emoji', 'paw'],
      ['emoji', 'cat', 'https://media.example/cat.png'],
    ],
  });
  expect([emojiPackTitle(pack), emojiPackTitle({ tags: [] }), emojiPackImage(pack)]).toEqual([
    'Cats',
    'Emoji pack',
    undefined,
  ]);
  expect(emojiPackEmojis(pack)).toEqual([{ shortcode: 'cat', url: 'https://media.example/cat.png' }]);
});

test('newestPackPerCoordinate keeps the newest edition of an emoji pack', () => {
  const [old, newer] = [1, 2].map((created_at) => edition({ kind: 30_030, created_at, tags: [['d', 'cats']] }));
  expect([...newestPackPerCoordinate([newer!, old!])]).toEqual([[`30030:${pubkey}:cats`, newer]]);
});
