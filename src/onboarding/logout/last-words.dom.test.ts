import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import type { ChannelId, CommunityId, EventId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { enqueueOutbox, listOutbox, markOutboxAttemptFailed } from '#src/core/publish/outbox.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { resetKvPrefixMaps } from '#src/core/store/kv-prefix-map.ts';
import {
  type AccountNetwork,
  edition,
  pubkey,
  startAccountNetwork,
} from '#src/accounts/lists/own/account-device.fixture.ts';
import { putOutboxEntry, resetOutbox } from '#src/community/sync/outbox/channel-outbox.ts';
import { foldControlState } from '#src/community/protocol/fold/fold-control-state.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { joinMaterialFromCommunity } from '#src/community/sync/list/join-material.ts';
import { saveDeviceCopy } from '#src/community/sync/list/save-device-copy.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { addReadCutPending, noteReadCut } from '#src/community/sync/rekey/read-cut-records.ts';
import { awaitInbox, watchAwaitedInboxes } from '#src/dm/send/await-inbox.ts';
import type { DmDelivery } from '#src/dm/send/types.ts';
import { satsOf } from '#src/wallet/amounts.ts';
import { paymentNotesOf } from '#src/wallet/payments/payment-notes.ts';
import { countUnsentMessages, discardUnsentMessages, NOTHING_UNSENT, sendLastWords } from './last-words.ts';

let network: AccountNetwork;
beforeEach(async () => {
  network = await startAccountNetwork();
});
afterEach(() => network.close());

const blocks = edition({ kind: 10_000, tags: [['p', 'a'.repeat(64)]] });

const place = { communityIdHex: 'c0'.repeat(32) as CommunityId, channelIdHex: 'c1'.repeat(32) as ChannelId, kind: 9 };
const texts = { content: 'better not', tags: [], ms: 1, createdAt: 1, epoch: '1', relays: [] };
const rumorId = 'e1'.repeat(32) as EventId;
const failToSend = () => putOutboxEntry({ ...place, ...texts, rumorId, viewer: pubkey, state: 'failed' }, false);

test.each([
  ['no relay can be reached', [true, true], { ...NOTHING_UNSENT, hasChanges: true }],
  ['one relay is available', [false, true], NOTHING_UNSENT],
])('sendLastWords sends pending changes regardless of their next retry: %s', async (_, down, unsent) => {
  const { nostr, relays } = await network.openDevice();
  network.relays.forEach((relay, at) => relay.script({ down: down[at] === true }));
  await enqueueOutbox(blocks, undefined, relays);
  await markOutboxAttemptFailed(blocks.id, new Error('offline'));
  expect(await sendLastWords(nostr, pubkey, settingsOf())).toEqual(unsent);
  expect(network.relays.map(({ events }) => events.length)).toEqual(down.map((isDown) => (isDown ? 0 : 1)));
  expect(await listOutbox()).toHaveLength(unsent.hasChanges ? 1 : 0);
});

test.each([
  ['another account', 'b'.repeat(64), { ...NOTHING_UNSENT, hasChanges: true, messages: 1 }],
  ['another login of the same account', pubkey, NOTHING_UNSENT],
])(
  'sendLastWords reports unsent messages and settings only if they would be lost: the device also has %s',
  async (_, other, unsent) => {
    const { nostr } = await network.openDevice();
    const logins = [pubkey, other].map((owner, id) => ({
      id: String(id),
      type: 'extension',
      pubkey: owner,
      data: null,
    }));
    localStorage.setItem(LOGIN_KEY, JSON.stringify(logins));
    failToSend();
    onTestFinished(async () => {
      localStorage.removeItem(LOGIN_KEY);
      await discardUnsentMessages(pubkey);
    });
    expect(await sendLastWords(nostr, pubkey, settingsOf({ mutedWords: ['spoiler'] }))).toEqual(unsent);
  },
  20_000,
);

test('sendLastWords reports keys that are still missing after a ban, and waits while a tab creates them', async () => {
  const { nostr } = await network.openDevice();
  const { community } = freshCommunity('Harbour', pubkey, []);
  const { idHex } = community;
  const entry = { community_id: idHex, current: joinMaterialFromCommunity(community, { relays: [] }), added_at: 1 };
  await saveDeviceCopy(pubkey, { list: { entries: [entry], tombstones: [] } });
  const banned = 'b0'.repeat(32) as Pubkey;
  await writeFolded(foldStateKey(idHex), {
    ...foldControlState([], community.id, pubkey, 0),
    banned: new Set([banned]),
  });
  await addReadCutPending(pubkey, idHex, { targets: [banned], holders: [], keep: [], isForced: false });
  const owesKeys = async () => (await sendLastWords(nostr, pubkey, settingsOf())).owesKeys;
  expect(await owesKeys()).toBe(true);
  const leaving = owesKeys();
  await noteReadCut(pubkey, idHex, [banned]);
  expect(await leaving).toBe(false);
}, 20_000);

test('sendLastWords reports private messages while their reader’s relays are unknown', async () => {
  const { nostr } = await network.openDevice();
  let inbox: readonly RelayUrl[] | undefined;
  const delivery = { self: pubkey, inboxRelaysOf: async () => inbox } as unknown as DmDelivery;
  awaitInbox(delivery, { event: edition({ kind: 13 }), reader: 'a'.repeat(64) as Pubkey });
  const seeksReaders = async () => (await sendLastWords(nostr, pubkey, settingsOf())).seeksReaders;
  expect(await seeksReaders()).toBe(true);
  inbox = [];
  onTestFinished(watchAwaitedInboxes(delivery, new Set()));
  await vi.waitFor(async () => expect(await seeksReaders()).toBe(false));
});

test('sendLastWords reports a payment in progress', async () => {
  const { nostr } = await network.openDevice();
  const notes = paymentNotesOf(pubkey);
  const note = {
    id: 'a',
    rail: 'lightning',
    purpose: 'zap:b',
    sats: satsOf(21),
    begunMs: Date.now(),
    comment: '',
  } as const;
  await notes.begin({ ...note, state: 'under-way' });
  const isPaying = async () => (await sendLastWords(nostr, pubkey, settingsOf())).isPaying;
  expect(await isPaying()).toBe(true);
  await notes.change('a', { state: 'done' });
  expect(await isPaying()).toBe(false);
});

test('sendLastWords rejects if the device can’t read its data', async () => {
  const { nostr } = await network.openDevice();
  const list = vi.spyOn(getLocalDb().kv, 'list').mockRejectedValue(new Error('unreadable'));
  onTestFinished(() => list.mockRestore());
  await expect(sendLastWords(nostr, pubkey, settingsOf())).rejects.toThrow('unreadable');
});

test('a discarded unsent message is deleted from the outbox and the community’s store', async () => {
  await network.openDevice();
  failToSend();
  const store = communityStore(place.communityIdHex);
  await store.event({ id: rumorId, pubkey, created_at: 1, kind: 9, tags: [], content: texts.content });
  expect(await countUnsentMessages(pubkey)).toBe(1);
  await discardUnsentMessages(pubkey);
  expect(await store.query([{ ids: [rumorId] }])).toEqual([]);
  resetOutbox();
  resetKvPrefixMaps();
  expect(await countUnsentMessages(pubkey)).toBe(0);
});
