import 'fake-indexeddb/auto';
import { useEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { useMemberOrder } from './use-member-order.ts';

const members = Array.from({ length: 1_000 }, (_, index) => (index + 4_096).toString(16).repeat(16) as Pubkey);
const rest = { admins: new Map<Pubkey, string>(), members, roleSections: [], kept: undefined };

test('a search finds all members of that name, even if the page has not loaded their profiles', async () => {
  const store = await getEventStore();
  const named = members.filter((_, index) => index % 100 === 0);
  const content = JSON.stringify({ name: 'Selma' });
  for (const pubkey of named) {
    await store.event({ id: pubkey as string as EventId, pubkey, kind: 0, created_at: 1, tags: [], content });
  }
  const shown = vi.fn<(people: readonly Pubkey[]) => void>();
  function Screen() {
    const [query, setQuery] = useState('');
    const { people } = useMemberOrder({ ...rest, query });
    useEffect(() => setQuery('selma'), []);
    useEffect(() => shown(people), [people]);
    return null;
  }
  const close = showScreen(<Screen />);
  await vi.waitFor(() => expect(shown.mock.lastCall?.[0]).toEqual(named), 10_000);
  close();
});
