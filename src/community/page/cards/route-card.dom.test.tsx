import 'fake-indexeddb/auto';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import type { AppRoute } from '#src/shell/routes/route-path.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import type { AdminDevice } from '#src/community/admin/admin-device.fixture.ts';
import { createChannel } from '#src/community/admin/channels/create-channel.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { idOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { RouteCard } from './route-card.tsx';

const me = newMember();
let device: AdminDevice;
let channelId: ChannelId;
let close = () => {};
beforeEach(async () => {
  device = await openSignedInDevice({ owner: me, hasRanks: false });
  channelId = (await createChannel(device.access(), { name: 'tides' })).channelIdHex;
});
afterEach(() => close());

const author = newMember().pubkey;
const noteOf = (id: string, kind: number, content: string, tags: string[][] = []) => ({
  id: idOf(id),
  pubkey: author,
  kind,
  content,
  tags,
  created_at: 1_700_000_000,
});

/** Renders the card and returns its text. */
function show(route: AppRoute): () => string {
  let card: HTMLElement | null = null;
  const { community, queryClient } = device;
  function Page() {
    useControlState(community);
    return (
      <div ref={(element) => void (card = element ?? card)}>
        <RouteCard url="" path="/" route={route} />
      </div>
    );
  }
  close = showScreen(
    <MemoryRouter>
      <Page />
    </MemoryRouter>,
    queryClient,
  );
  return () => card?.textContent ?? '';
}

test.each([
  ['as it was written', undefined, /Meet at six$/],
  ['as it was changed', { kind: 3302, content: 'Meet at nine' }, /Meet at nine$/],
  ['not at all once it is deleted', { kind: 5, content: '' }, /Open to load this message\.$/],
])('the card of a message shows it %s', async (name, correction, text) => {
  const { idHex: communityId } = device.community;
  const store = communityStore(communityId);
  const binding = [
    ['channel', channelId],
    ['epoch', '0'],
  ];
  await store.event(noteOf(name, 9, 'Meet at six', binding));
  if (correction) {
    await store.event(noteOf(`${name}, later`, correction.kind, correction.content, [...binding, ['e', idOf(name)]]));
  }
  const read = show({ kind: 'tavrine', communityId, channelId, messageId: idOf(name) });
  await vi.waitFor(() => expect(read()).toMatch(/#tides/));
  await vi.waitFor(() => expect(read()).toMatch(text));
});

test('a message deleted while its card is open disappears from the card', async () => {
  const { idHex: communityId } = device.community;
  const store = communityStore(communityId);
  const binding = [
    ['channel', channelId],
    ['epoch', '0'],
  ];
  await store.event(noteOf('open', 9, 'Meet at six', binding));
  const read = show({ kind: 'tavrine', communityId, channelId, messageId: idOf('open') });
  await vi.waitFor(() => expect(read()).toMatch(/Meet at six$/));
  await store.event(noteOf('open, later', 5, '', [...binding, ['e', idOf('open')]]));
  announceWireScopes([channelScope(channelId)]);
  await vi.waitFor(() => expect(read()).toMatch(/Open to load this message\.$/));
});
