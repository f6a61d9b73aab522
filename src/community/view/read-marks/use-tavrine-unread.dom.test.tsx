import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ReadStateContext } from '#src/accounts/read-marks/read-state-context.ts';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { tavrineChannelReadKey } from '#src/core/names/room-keys.ts';
import { communityMentionsScope } from '#src/core/names/wire-scopes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { CommunityChannel, OpenedRumorRow, Role } from '#src/community/protocol/types.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { idOf, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { communityStore } from '#src/community/sync/store/community-store.ts';
import { ingestChannelMessages } from '#src/community/sync/store/ingest-channel-messages.ts';
import { type CommunityUnread, useTavrineUnread } from './use-tavrine-unread.ts';

const NOW = nowSeconds();
const [me, owner] = [newMember(), personOf('owner')];
const crew = { roleId: idOf('crew') as string, name: 'Crew', permissions: 0n, mentionable: true } as Role;
const state = controlStateWith({
  ownerHex: owner,
  roster: { roles: [crew], grants: [{ member: me.pubkey, roleIds: [crew.roleId] }] },
});

test('a mention marks its channel, however many messages follow it', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here is triggered by subscriptions
  const { community } = freshCommunity('Harbour', owner, []);
  await writeFolded(foldStateKey(community.idHex), state);
  type Message = readonly [
    channel: string,
    id: string,
    author: string,
    secs: number,
    fields?: Parameters<typeof rowOf>[2],
  ];
  const write = (messages: readonly Message[]) =>
    ingestChannelMessages(
      community.idHex,
      messages.map(([channel, id, author, secs, { tags = [], ...fields } = {}]) => {
        const row = rowOf(id, author, { ...fields, ms: secs * 1000, tags: [['channel', idOf(channel)], ...tags] });
        return row as unknown as OpenedRumorRow;
      }),
    );
  const [read, unread] = [NOW - 5_000, NOW - 1_000];
  const everyone = { content: 'Hey @everyone' };
  await write([
    ['name', 'm1', 'guest', unread, { tags: [['p', me.pubkey]] }],
    ['role', 'm2', 'guest', unread, { content: 'Hey @Crew', tags: [['role', crew.roleId]] }],
    ['everyone', 'm3', 'owner', unread, everyone],
    ['none', 'by a guest', 'guest', unread, everyone],
    ['none', 'already read', 'owner', read, everyone],
  ]);
  const names = ['name', 'role', 'everyone', 'none'];
  const ages = Array.from({ length: 200 }, (_, age) => age);
  await write(names.flatMap((name) => ages.map((age): Message => [name, `${name} ${age}`, 'owner', NOW - age])));

  signIn(me);
  markBootSettled();
  const channels = names.map((name) => ({ idHex: idOf(name) as string }) as CommunityChannel);
  const readState = Object.fromEntries(channels.map(({ idHex }) => [tavrineChannelReadKey(idHex), read]));
  let shown: CommunityUnread['byChannel'] = new Map();
  function Channels() {
    shown = useTavrineUnread(community, channels).byChannel;
    return null;
  }
  onTestFinished(
    showScreen(
      <ReadStateContext value={{ readState, getLastRead: () => 0, markRead: () => {}, hydrate: () => {} }}>
        <Channels />
      </ReadStateContext>,
    ),
  );
  const marked = () => names.filter((_, index) => shown.get(channels[index]!.idHex)?.mention);
  await vi.waitFor(() => expect(marked()).toEqual(['name', 'role', 'everyone']));

  // After an absence, older messages arrive last. In an old community, each search takes longer than the next change.
  const store = communityStore(community.idHex);
  const query = store.query.bind(store);
  vi.spyOn(store, 'query').mockImplementation(async (filters, options) => {
    if (filters.some((filter) => '#p' in filter)) await sleep(1_200);
    return query(filters, options);
  });
  const changes = setInterval(() => announceWireScopes([communityMentionsScope(community.idHex)]), 200);
  onTestFinished(() => clearInterval(changes));
  await write([
    ['none', 'm4', 'owner', unread, everyone],
    ['everyone', 'm5', 'owner', NOW, { kind: DELETION_KIND, on: 'm3' }],
  ]);
  await vi.waitFor(() => expect(marked()).toEqual(['name', 'role', 'none']), 4_000);
});
