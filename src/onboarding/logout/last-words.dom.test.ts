import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { ChannelId, CommunityId, EventId } from '#src/core/contracts/ids.ts';
import { enqueueOutbox, listOutbox, markOutboxAttemptFailed } from '#src/core/publish/outbox.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  type AccountNetwork,
  edition,
  pubkey,
  startAccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { putOutboxEntry, resetOutbox } from '#src/community/sync/outbox/channel-outbox.ts';
import { countUnsentMessages, discardUnsentMessages, sendLastWords } from './last-words.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const blocks = edition({ kind: 10_000, tags: [['p', 'a'.repeat(64)]] });

test.each([
  ['no relay can be reached', [true, true], { messages: 0, hasChanges: true }],
  ['one relay has them', [false, true], { messages: 0, hasChanges: false }],
])('changes are sent before a logout, whenever the next try was due: %s', async (_, down, unsent) => {
  const { nostr, relays } = await network.openDevice();
  network.relays.forEach((relay, at) => relay.script({ down: down[at] === true }));
  await enqueueOutbox(blocks, undefined, relays);
  await markOutboxAttemptFailed(blocks.id, new Error('offline'));
  expect(await sendLastWords(nostr, pubkey, settingsOf())).toEqual(unsent);
  expect(network.relays.map(({ events }) => events.length)).toEqual(down.map((isDown) => (isDown ? 0 : 1)));
  expect(await listOutbox()).toHaveLength(1);
});

test('a message that somebody gives up is gone when the account comes back', async () => {
  await network.openDevice();
  const entry = { communityIdHex: 'c0'.repeat(32) as CommunityId, channelIdHex: 'c1'.repeat(32) as ChannelId, kind: 9 };
  const texts = { content: 'better not', tags: [], ms: 1, createdAt: 1, epoch: '1', relays: [] };
  putOutboxEntry({ ...entry, ...texts, rumorId: 'e1'.repeat(32) as EventId, viewer: pubkey, state: 'failed' }, false);
  expect(await countUnsentMessages(pubkey)).toBe(1);
  await discardUnsentMessages(pubkey);
  resetOutbox();
  resetKvPrefixMaps();
  expect(await countUnsentMessages(pubkey)).toBe(0);
});
