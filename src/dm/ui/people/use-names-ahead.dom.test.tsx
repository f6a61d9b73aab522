import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test, vi } from 'vitest';
import { type AuthorProfile, authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { joinPeerKey } from '../../conversation-key.ts';
import { useNamesAhead } from './use-names-ahead.ts';

test('useNamesAhead loads the names of all users in a list of conversations', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // updates happen outside of `act`
  const people = ['Ana', 'Bo', 'Cleo'].map((name) => ({ name, secretKey: generateSecretKey() }));
  const store = await getEventStore();
  for (const { name, secretKey } of people) {
    await store.event(
      finalizeEvent({ kind: 0, tags: [], content: JSON.stringify({ name }), created_at: 1 }, secretKey),
    );
  }
  const [ana, bo, cleo] = people.map(({ secretKey }) => getPublicKey(secretKey)) as [string, string, string];
  const queryClient = new QueryClient();
  const conversations = [joinPeerKey([ana]), joinPeerKey([bo, cleo])];
  function List(): null {
    useNamesAhead(conversations);
    return null;
  }
  onTestFinished(showScreen(<List />, queryClient));
  const names = () =>
    [ana, bo, cleo].map((pubkey) => queryClient.getQueryData<AuthorProfile>(authorQueryKey(pubkey))?.metadata?.name);
  await vi.waitFor(() => expect(names()).toEqual(['Ana', 'Bo', 'Cleo']));
});
