import 'fake-indexeddb/auto';
import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { getEventStore } from '../store/event-store.ts';
import { EventStoreProvider } from '../store/use-event-store.tsx';
import { until } from '../until.fixture.ts';
import { authorQueryKey, parseAuthorEvent } from './author-profile.ts';
import { distinctName, subscribeNamesakes } from './distinct-name.ts';
import { KnownNames } from './known-names.ts';

const key = (end: string) => end.padStart(64, '0');
const profile = (pubkey: string, name: string) => ({
  id: pubkey,
  pubkey,
  kind: 0,
  created_at: 1,
  tags: [],
  content: JSON.stringify({ name }),
  sig: '',
});

test('KnownNames disambiguates names against cached profiles, and notifies subscribers in batches', async () => {
  const store = await getEventStore();
  for (let at = 0; at < 50; at++) await store.event(profile(key(`${1_000 + at}`), at < 25 ? 'Ana' : 'Bob'));
  const queryClient = new QueryClient();
  queryClient.setQueryData(authorQueryKey(key('a1b2')), parseAuthorEvent(profile(key('a1b2'), 'Ana')));
  const listener = vi.fn<() => void>();
  const stop = subscribeNamesakes(listener);
  const root = createRoot(document.createElement('div'));
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <EventStoreProvider>
          <KnownNames />
        </EventStoreProvider>
      </QueryClientProvider>,
    ),
  );
  await until(() => expect(listener).toHaveBeenCalledTimes(2));
  expect(distinctName(key('a1b2'), 'Ana')).toBe('Ana#a1b2');
  await act(async () => root.unmount());
  expect(distinctName(key('a1b2'), 'Ana')).toBe('Ana');
  stop();
});
