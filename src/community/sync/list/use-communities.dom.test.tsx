import 'fake-indexeddb/auto';
import { act } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { getCurrentUser } from '#src/accounts/login/current-user.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { startTestRelay, type TestRelay } from '../../../../test/network/relay.ts';
import { newMember } from '../channel.fixture.ts';
import { freshCommunity } from '../channels/fresh-community.ts';
import { showScreen, signIn } from '../control/signed-in-screen.fixture.tsx';
import { joinMaterialFromCommunity } from './join-material.ts';
import { addPendingJoin } from './pending-joins.ts';
import { useCommunity } from './use-communities.ts';
import { useCommunityEntries, useSavedCommunityEntries } from './use-community-entries.ts';
import { useCommunityListActions } from './use-community-list-actions.ts';

const me = newMember();
const { pubkey } = me;
let relay: TestRelay;

beforeEach(async () => {
  relay = await startTestRelay();
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  vi.stubGlobal(
    'WebSocket',
    class extends WebSocket {
      constructor() {
        super(relay.url);
      }
    },
  );
  signIn(me);
});
afterEach(async () => {
  vi.unstubAllGlobals();
  await relay.close();
});

test('a pending join is shown immediately, then saved, and removed when the community is left', async () => {
  const { community } = freshCommunity('Tavern', pubkey, []);
  const current = joinMaterialFromCommunity(community);
  const entry = { community_id: community.idHex, seed: current, current, added_at: Date.now() - 1_000 };
  const seen = { all: 0, saved: 0, name: '' as string | undefined };
  let actions: ReturnType<typeof useCommunityListActions>;
  function Screen() {
    actions = useCommunityListActions();
    seen.all = useCommunityEntries().length;
    seen.saved = useSavedCommunityEntries().length;
    seen.name = useCommunity(community.idHex)?.name;
    return null;
  }
  let close = () => {};
  await act(async () => {
    close = showScreen(
      <AppContext value={settingsOf({ appRelays: [relay.url] })}>
        <Screen />
      </AppContext>,
    );
  });
  expect(getCurrentUser().user?.pubkey).toBe(pubkey);
  await act(async () => addPendingJoin(pubkey, entry));
  expect(seen).toEqual({ all: 1, saved: 0, name: 'Tavern' });

  await act(async () => actions.mutateAsync({ type: 'add', entry }));
  await vi.waitFor(() => expect(seen).toEqual({ all: 1, saved: 1, name: 'Tavern' }));

  await act(async () => actions.mutateAsync({ type: 'remove', communityId: community.idHex }));
  await vi.waitFor(() => expect(seen.saved).toBe(0));
  await act(async () => close());
});
