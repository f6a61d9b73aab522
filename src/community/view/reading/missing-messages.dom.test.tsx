import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SecretKeySigner } from '#src/accounts/signers/secret-key-signer.ts';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMENT_KIND } from '#src/core/nostr/kinds.ts';
import { loadPageParts, startAs } from '#src/core/names/start-as.fixture.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { buildChannelEdition } from '#src/community/protocol/editions/kind-editions.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { channelFromKeys } from '#src/community/sync/channels/build-channel-list.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { controlWriteKey, wrapControlEdition } from '#src/community/sync/control/wrap-control-edition.ts';
import { openChatBatch } from '#src/community/sync/opening/open-chat-batch.ts';
import { writeInChannel } from '#src/community/sync/wire/write-in-channel.fixture.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import type { DeviceSetup, MemberDevice } from '../member-device.fixture.tsx';

const NOW = nowSeconds();
const LONG = { timeout: 30_000 };
const owner = newMember();
const guest = newMember();
let relay: TestRelay;
let community: ReturnType<typeof freshCommunity>['community'];
let channel: CommunityChannel;
const devices: MemberDevice[] = [];

beforeEach(async () => {
  relay = await openScreenRelay({ login: 'streams', maxEvents: 20 });
  const fresh = freshCommunity('Harbour', owner.pubkey, [relay.url]);
  community = fresh.community;
  channel = channelFromKeys(community, bytesToHex(fresh.generalChannelId) as ChannelId);
  const metadata = { name: 'general', private: false };
  const who = { version: 1, actorPubkey: owner.pubkey, createdAtSecs: NOW };
  const edition = buildChannelEdition(fresh.generalChannelId, metadata, who);
  relay.add(await wrapControlEdition(edition, controlWriteKey(community), new SecretKeySigner(owner.sk)));
});
afterEach(() => {
  for (const device of devices.splice(0)) device.close();
  vi.useRealTimers();
});

async function startDevice(name: string, setup: Partial<DeviceSetup> = {}): Promise<MemberDevice> {
  startAs(name);
  const { openDevice } = await import('../member-device.fixture.tsx');
  await loadPageParts();
  const device = openDevice({ member: guest, ...setup, community });
  devices.push(device);
  await vi.waitFor(() => expect(device.screen.isReady).toBe(true));
  return device;
}

/** One message per second. */
const talk = (count: number, endSecs = NOW): Promise<NostrEvent[]> =>
  Promise.all(
    Array.from({ length: count }, (_, index) => {
      const at = endSecs - index;
      return writeInChannel(channel, `${at}`, owner, { at });
    }),
  );

test('a new device loads the replies of a thread that is older than its messages', async () => {
  const at = NOW - 400_000;
  const question = await writeInChannel(channel, 'Who was it?', owner, { at });
  const [root] = await openChatBatch([question], channel);
  const tags = [['E', root!.rumorId]];
  const answers = ['Me', 'Not me', 'Nobody'].map((text, index) =>
    writeInChannel(channel, text, owner, { at: at + 60 * index, kind: COMMENT_KIND, tags }),
  );
  relay.add(question, ...(await Promise.all(answers)), ...(await talk(200)));
  const device = await startDevice('new', { threadRoot: root!.rumorId });
  const thread = () => device.screen.channel.transport;
  expect(thread().threadLoading?.(root!.rumorId)).toBe(true);
  await vi.waitFor(() => expect(thread().threadRepliesFor?.(root!.rumorId)).toHaveLength(3), LONG);
  expect(thread().threadLoading?.(root!.rumorId)).toBe(false);
});

test('requested older messages are loaded, also in the first minute after a reload', async () => {
  relay.add(...(await talk(250)));
  (await startDevice('reader')).close();
  vi.doMock('#src/core/sync/return-visit.ts', () => ({ isReturnVisit: () => true, useRested: () => false }));
  onTestFinished(() => {
    vi.doUnmock('#src/core/sync/return-visit.ts');
  });
  await startDevice('reader');
  const { communityStore } = await import('#src/community/sync/store/community-store.ts');
  const countStored = async () => (await communityStore(community.idHex).count([{ kinds: [9] }])).count;
  expect(await countStored()).toBeLessThan(200);
  const { awaitHistories } = await import('#src/community/sync/history/unfinished-histories.ts');
  const release = awaitHistories([channel.idHex]);
  await vi.waitFor(async () => expect(await countStored()).toBe(250), LONG);
  release();
});

test('messages missed in the open channel are loaded automatically, and their gap is marked', async () => {
  relay.add(...(await talk(5)));
  const before = await startDevice('traveller');
  await vi.waitFor(() => expect(before.screen.channel.transport).toMatchObject({ hasMore: false }));
  before.close();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 240_000 });
  relay.add(...(await talk(200, nowSeconds())));
  let goOn = () => {};
  const pause = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  relay.script({ holdRequests: (filters) => (filters.some(({ until }) => until) ? pause : undefined) });
  const device = await startDevice('traveller');
  const list = () => device.screen.channel.transport;
  await vi.waitFor(() => {
    const { gapEndSecs = 0, messages } = list();
    const above = messages.filter(({ created_at }) => created_at < gapEndSecs);
    expect([above.length, messages.length > 5]).toEqual([5, true]);
  }, LONG);
  goOn();
  await vi.waitFor(() => expect(list().messages).toHaveLength(205), LONG);
  await vi.waitFor(() => expect(list().gapEndSecs).toBeUndefined(), LONG);
});
