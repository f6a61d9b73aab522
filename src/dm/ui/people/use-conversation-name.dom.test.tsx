import 'fake-indexeddb/auto';
import { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { setNameDisambiguator } from '#src/core/profiles/distinct-name.ts';
import { disambiguateName, noteAuthorName } from '#src/core/profiles/namesakes.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useDmConversationName } from './use-conversation-name.ts';

const key = (end: number) => `${end}`.padStart(64, '0') as Pubkey;

test('useDmConversationName adds a suffix once another user has the same name, and shortens long lists', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // updates happen outside of `act`
  const queryClient = new QueryClient();
  queryClient.setQueryData(authorQueryKey(key(1)), { metadata: { name: 'Alice' } });
  const crowd = Array.from({ length: 300 }, (_, at) => key(at + 1));
  const names: Record<string, string> = {};
  function Row({ id, peers }: { readonly id: string; readonly peers: readonly Pubkey[] }): null {
    names[id] = useDmConversationName(peers).name;
    return null;
  }
  const close = showScreen(
    <>
      <Row id="one" peers={[key(1)]} />
      <Row id="many" peers={crowd} />
    </>,
    queryClient,
  );
  onTestFinished(close);
  const nameless = 'Anonymous #0002, Anonymous #0003, Anonymous #0004, Anonymous #0005 +295';
  await vi.waitFor(() => expect(names).toEqual({ one: 'Alice', many: `Alice, ${nameless}` }));

  for (const pubkey of [key(1), key(900)]) noteAuthorName(pubkey, { metadata: { name: 'Alice' } });
  onTestFinished(setNameDisambiguator(disambiguateName));
  await vi.waitFor(() => expect(names).toEqual({ one: 'Alice#0001', many: `Alice#0001, ${nameless}` }));
});
