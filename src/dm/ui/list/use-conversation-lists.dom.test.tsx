import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { StartedConversationsContext } from '#src/accounts/lists/follows/started-conversations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { joinPeerKey } from '../../conversation-key.ts';
import { Person } from '../../person.fixture.ts';
import { dm17RowOf } from '../../protocol/rumor.ts';
import { storeDm17Rows } from '../../store/store-rows.ts';
import { type ConversationLists, useConversationLists } from './use-conversation-lists.ts';

const [me, alice, ines, ben] = Array.from({ length: 4 }, () => new Person()) as [Person, Person, Person, Person];
const keyOf = (...people: readonly Person[]) => joinPeerKey(people.map(({ pubkey }) => pubkey).toSorted());

/** Everyone is a member of one of the account's communities. */
async function openLists(muted: readonly Person[]): Promise<() => ConversationLists> {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // updates happen outside of `act`
  signIn({ pubkey: me.pubkey, sk: me.secretKey });
  let lists: ConversationLists | undefined;
  function List(): null {
    lists = useConversationLists(undefined);
    return null;
  }
  const SignedIn = () => (
    <CurrentUserContext value={useCurrentUser()}>
      <ReadStateProvider>
        <List />
      </ReadStateProvider>
    </CurrentUserContext>
  );
  const fellows = new Set<string>([alice, ines, ben].map(({ pubkey }) => pubkey));
  const mutedPubkeys = new Set<string>(muted.map(({ pubkey }) => pubkey));
  const close = showScreen(
    <MuteListContext value={{ mutedPubkeys, ready: true, wireReady: true, configReady: true }}>
      <StartedConversationsContext value={{ entries: [], fellows, ready: true }}>
        <SignedIn />
      </StartedConversationsContext>
    </MuteListContext>,
  );
  onTestFinished(close);
  await vi.waitFor(() => expect(lists?.isLoading).toBe(false), 5_000);
  return () => lists!;
}

const shown = ({ inbox }: ConversationLists) =>
  inbox.flatMap(({ key, plaintext }) => (plaintext === undefined ? [] : [[key, plaintext]]));

test('messages of a blocked user are hidden, but not those of other members of a shared group', async () => {
  const rumors = [
    alice.rumor([me, ines], { content: 'Tea?', createdAt: 1_000 }),
    ines.rumor([me, alice], { content: 'Never', createdAt: 2_000 }),
    ines.rumor([me, ben], { content: 'Psst', createdAt: 3_000 }),
    ben.rumor([me], { content: 'Hello', createdAt: 500 }),
  ];
  await storeDm17Rows(
    me.pubkey as Pubkey,
    rumors.flatMap((rumor) => dm17RowOf(rumor, me.pubkey) ?? []),
  );
  const lists = await openLists([ines]);
  await vi.waitFor(() =>
    expect(shown(lists())).toEqual([
      [keyOf(alice, ines), 'Tea?'],
      [keyOf(ben), 'Hello'],
    ]),
  );
  expect(lists().requests).toEqual([]);
  // Anyone can join a community, so membership alone doesn't allow their media to load.
  expect([lists().isStranger(keyOf(ben)), lists().isMediaHeld(keyOf(ben))]).toEqual([false, true]);
});
