import 'fake-indexeddb/auto';
import { onlineManager, QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { nowSeconds } from '../clock.ts';
import type { CurrentUser } from '../contracts/account.ts';
import type { EventTemplate, NostrEvent } from '../contracts/events.ts';
import { parsePubkey } from '../contracts/ids.ts';
import { CurrentUserContext } from '../publish/current-user-context.ts';
import { listOutbox } from '../publish/outbox.ts';
import { NostrProvider } from '../relay/nostr-provider.tsx';
import { getEventStore } from '../store/event-store.ts';
import { wipeLocalDatabases } from '../store/local-db.ts';
import { EventStoreProvider } from '../store/use-event-store.tsx';
import { until } from '../until.fixture.ts';
import { MuteListContext } from './mute-list-context.ts';
import { useCurrentUserProfile, useKnownAuthor } from './use-author.ts';
import { useSetUserStatus, useUserStatus } from './use-user-status.ts';

const ana = parsePubkey('a'.repeat(64))!;
const user: CurrentUser['user'] = {
  method: 'nsec',
  pubkey: ana,
  signer: {
    getPublicKey: async () => ana,
    signEvent: async (template: EventTemplate) => ({
      ...template,
      pubkey: ana,
      id: `${template.content}-id`,
      sig: 's',
    }),
  },
};
const event = (fields: Partial<NostrEvent>): NostrEvent => ({
  id: 'id',
  pubkey: ana,
  kind: 0,
  created_at: 1,
  tags: [],
  content: '',
  sig: 's',
  ...fields,
});

let root: Root;
let queryClient: QueryClient;

async function render(screen: ReactNode, muted: readonly string[] = []) {
  const relaySets = { poolReadRelays: [], preferredReadRelays: [], poolWriteRelays: [], poolSearchRelays: [] };
  const mutes = { mutedPubkeys: new Set(muted), ready: true, wireReady: true, configReady: true };
  await act(async () =>
    root.render(
      <QueryClientProvider client={queryClient}>
        <EventStoreProvider>
          <CurrentUserContext value={{ user, users: [] }}>
            <MuteListContext value={mutes}>
              <NostrProvider relaySets={relaySets}>{screen}</NostrProvider>
            </MuteListContext>
          </CurrentUserContext>
        </EventStoreProvider>
      </QueryClientProvider>,
    ),
  );
}

beforeEach(() => {
  root = createRoot(document.createElement('div'));
  queryClient = new QueryClient();
  // Nothing here needs a network.
  onlineManager.setOnline(false);
});
afterEach(async () => {
  await act(async () => root.unmount());
  onlineManager.setOnline(true);
  await wipeLocalDatabases();
});

describe('a cached profile', () => {
  const seen: ReturnType<typeof useCurrentUserProfile>[] = [];
  function Screen() {
    seen.push(useCurrentUserProfile());
    return null;
  }
  beforeEach(async () => {
    const content = JSON.stringify({ name: 'Ana', picture: 'https://pictures.example/ana.png', nip05: 'nobody@host' });
    await (await getEventStore()).event(event({ content }));
  });

  test('is shown without a network', async () => {
    await render(<Screen />);
    await until(() => expect(seen.at(-1)?.metadata).toMatchObject({ name: 'Ana', nip05: undefined }));
    expect(seen.at(-1)?.metadata?.picture).toContain('ana.png');
  });

  test('is shown without its picture if the user is muted', async () => {
    await render(<Screen />, [ana]);
    await until(() => expect(seen.at(-1)?.metadata).toMatchObject({ name: 'Ana', picture: undefined }));
  });
});

test('useKnownAuthor stays pending for twenty seconds if no profile arrives', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const pending: boolean[] = [];
  function Screen() {
    pending.push(useKnownAuthor('b'.repeat(64)).pending);
    return null;
  }
  await render(<Screen />);
  await act(() => vi.advanceTimersByTimeAsync(19_999));
  expect(pending.at(-1)).toBe(true);
  await act(() => vi.advanceTimersByTimeAsync(1));
  expect(pending.at(-1)).toBe(false);
  vi.useRealTimers();
});

describe('a user status', () => {
  let status: ReturnType<typeof useUserStatus>['data'];
  let setStatus: ReturnType<typeof useSetUserStatus>['mutateAsync'];
  function Screen() {
    status = useUserStatus(ana).data;
    setStatus = useSetUserStatus().mutateAsync;
    return null;
  }

  test('set offline waits in the outbox', async () => {
    await render(<Screen />);
    await act(() => setStatus({ content: ' Away ', link: ' https://a.example ' }));
    await until(() => expect(status?.status?.content).toBe('Away'));
    const [queued] = (await act(listOutbox)).map(({ event: { content, tags } }) => [content, ...tags.slice(0, 2)]);
    expect(queued).toEqual(['Away', ['d', 'general'], ['r', 'https://a.example']]);
  });

  test('replaces one that is dated in the future', async () => {
    const aheadSecs = nowSeconds() + 3_600;
    const old = event({ kind: 30_315, created_at: aheadSecs, content: 'Reading', tags: [['d', 'general']] });
    await (await getEventStore()).event(old);
    await render(<Screen />);
    await act(() => setStatus({ content: 'Away' }));
    expect((await act(listOutbox)).map(({ event: { created_at } }) => created_at)).toEqual([aheadSecs + 1]);
  });

  test('is shown from the cache without a network', async () => {
    const tags = [['d', 'general']];
    await (await getEventStore()).event(event({ kind: 30_315, content: 'Reading', tags }));
    await render(<Screen />);
    await until(() => expect(status?.status?.content).toBe('Reading'));
  });

  test('disappears from an open page once it has expired', async () => {
    const atLunch = { content: 'At lunch', expiration: 1, event: event({ kind: 30_315 }) };
    queryClient.setQueryData(['user-status', 'general', ana], { status: atLunch });
    await render(<Screen />);
    await until(() => expect(status).toEqual({}));
  });
});
