import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { startSync } from '#src/core/sync/sync-scheduler.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { writeDissolvedAt } from '../control/dissolution.ts';
import { showScreen, signIn } from '../control/signed-in-screen.fixture.tsx';
import { joinMaterialFromCommunity } from '../list/join-material.ts';
import { loadRecentByChannel } from '../store/channel-queries.ts';
import { writeInChannel } from '../wire/write-in-channel.fixture.ts';
import { startChannelSync } from './channel-sync-topics.ts';
import { HistoryWalk } from './history-walk.tsx';

const me = newMember();
let relay: TestRelay;

beforeEach(async () => {
  relay = await openScreenRelay({ login: 'streams' });
  signIn(me);
});

async function joinCommunity(name: string) {
  const { community, generalChannelId } = freshCommunity(name, me.pubkey, [relay.url]);
  const channelIdHex = bytesToHex(generalChannelId) as ChannelId;
  const metadata = { name: 'general', private: false };
  const folded = { channelIdHex, name: 'general', isPrivate: false, deleted: false, metadata };
  const state = controlStateWith({ ownerHex: me.pubkey, channels: new Map([[channelIdHex, folded]]) });
  await writeFolded(foldStateKey(community.idHex), state);
  const channel = buildCommunityChannelList(community, state)[0]!;
  relay.add(await writeInChannel(channel, `Hello from ${name}`, me));
  const current = joinMaterialFromCommunity(community, { relays: [relay.url] });
  return { community, channel, entry: { community_id: community.idHex, current, added_at: 1 } };
}

test('HistoryWalk stores messages of unopened channels, except in dissolved communities', async () => {
  const harbour = await joinCommunity('Harbour');
  const wreck = await joinCommunity('Wreck');
  await writeDissolvedAt(wreck.community.idHex, 1);
  const queryClient = new QueryClient();
  const entries = [wreck.entry, harbour.entry];
  queryClient.setQueryData(communityListKey(me.pubkey), { list: { entries, tombstones: [] } });
  startChannelSync();
  const stopSync = startSync();
  const close = showScreen(<HistoryWalk />, queryClient);
  markBootSettled();

  const textsOf = async ({ channel, community }: typeof harbour) => {
    const recent = await loadRecentByChannel(community.idHex, [channel.idHex], { perChannel: 10 });
    return recent.get(channel.idHex)?.map(({ content }) => content);
  };
  await vi.waitFor(async () => expect(await textsOf(harbour)).toEqual(['Hello from Harbour']));
  const wreckAddress = wreck.channel.current.group.pk;
  expect(relay.received.some((frame) => JSON.stringify(frame).includes(wreckAddress))).toBe(false);
  close();
  stopSync();
});
