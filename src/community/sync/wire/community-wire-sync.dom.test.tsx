import 'fake-indexeddb/auto';
import { bytesToHex } from '@noble/hashes/utils.js';
import { beforeEach, expect, test, vi } from 'vitest';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { WireSync } from '#src/core/wire/wire-sync.tsx';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { buildCommunityChannelList } from '../channels/build-channel-list.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { showScreen, signIn } from '../control/signed-in-screen.fixture.tsx';
import { joinMaterialFromCommunity } from '../list/join-material.ts';
import { addPendingJoin } from '../list/pending-joins.ts';
import { useCommunityListActions } from '../list/use-community-list-actions.ts';
import { subscribeChannelRumors } from '../store/live-rows.ts';
import { CommunityWireSync } from './community-wire-sync.tsx';
import { writeInChannel } from './write-in-channel.fixture.ts';

const me = newMember();
const other = newMember();
let relay: TestRelay;
let otherRelay: TestRelay;

beforeEach(async () => {
  relay = await openScreenRelay({ login: 'streams' });
  otherRelay = await openScreenRelay({ login: 'streams' });
  signIn(me);
});

test('live messages arrive for a pending join, in a new channel and from changed relays', async () => {
  const { community } = freshCommunity('Harbour', other.pubkey, [relay.url]);
  const current = joinMaterialFromCommunity(community, { relays: [relay.url] });
  const entry = { community_id: community.idHex, seed: current, current, added_at: Date.now() - 1_000 };
  let state = controlStateWith({ ownerHex: other.pubkey });
  const heard: string[] = [];
  const hearNewChannel = async () => {
    const channelIdHex = bytesToHex(randomKey32()) as ChannelId;
    const metadata = { name: 'general', private: false };
    const folded = { channelIdHex, name: 'general', isPrivate: false, deleted: false, metadata };
    state = { ...state, channels: new Map([...state.channels, [channelIdHex, folded]]) } satisfies ControlState;
    await writeFolded(foldStateKey(community.idHex), state);
    subscribeChannelRumors(channelIdHex, (rows) => heard.push(...rows.map(({ content }) => content)));
    return buildCommunityChannelList(community, state).find(({ idHex }) => idHex === channelIdHex)!;
  };

  let actions: ReturnType<typeof useCommunityListActions> | undefined;
  function SignedIn() {
    actions = useCommunityListActions();
    return (
      <CurrentUserContext value={useCurrentUser()}>
        <WireSync />
        <CommunityWireSync />
      </CurrentUserContext>
    );
  }
  const close = showScreen(
    <AppContext value={settingsOf({ appRelays: [relay.url] })}>
      <SignedIn />
    </AppContext>,
  );
  markBootSettled();
  await vi.waitFor(() => expect(actions).toBeDefined());

  const first = await hearNewChannel();
  await addPendingJoin(me.pubkey, entry);
  relay.add(await writeInChannel(first, 'welcome', other));
  await vi.waitFor(() => expect(heard).toEqual(['welcome']));
  await actions?.mutateAsync({ type: 'add', entry });

  const second = await hearNewChannel();
  relay.add(await writeInChannel(second, 'new here', other));
  await vi.waitFor(() => expect(heard).toEqual(['welcome', 'new here']));

  const moved = { type: 'refresh-relays', communityId: community.idHex, relays: [otherRelay.url] } as const;
  await actions?.mutateAsync(moved);
  otherRelay.add(await writeInChannel(second, 'moved', other));
  await vi.waitFor(() => expect(heard).toEqual(['welcome', 'new here', 'moved']));
  close();
  await vi.waitFor(() => expect(relay.socketCount + otherRelay.socketCount).toBe(0));
});
