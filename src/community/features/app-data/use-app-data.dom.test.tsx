import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { APP_DATA } from '#src/community/protocol/app-data/app-data-streams.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { freshCommunity } from '#src/community/sync/channels/fresh-community.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useAppData } from './use-app-data.ts';

test('what the page has just read is there at once for who waits for it', async () => {
  const relay = await openScreenRelay({ login: 'streams' });
  const member = newMember();
  signIn(member);
  markBootSettled();
  const { community } = freshCommunity('Harbour', member.pubkey, [relay.url]);
  const waits: boolean[] = [];
  function Dialogs(): null {
    waits.push(useAppData(community, APP_DATA.dialogs, true).isLoading);
    return null;
  }
  const Page = () => !useAppData(community, APP_DATA.topicMoves).isLoading && <Dialogs />;
  const close = showScreen(<Page />);
  await vi.waitFor(() => expect(waits).not.toEqual([]), { timeout: 10_000 });
  close();
  expect(waits).not.toContain(true);
});
