import { QueryClient, QueryClientProvider } from '@tanstack/react-query';
import { createRoot } from 'react-dom/client';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { settingsOf } from '#src/core/config/app-context.fixture.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { idOf, personOf, rowOf } from '#src/community/sync/rows/chat-row.fixture.ts';
import { loadFirstSeenAuthors } from '#src/community/sync/store/first-seen.ts';
import { useFirstSeenWhereSuspicious } from './use-first-seen.ts';

vi.mock('#src/community/sync/store/first-seen.ts');

test('who is new is looked up only where something looks like spam, and once', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // everything here happens by itself
  const [quiet, loud] = ['quiet', 'loud'].map((name) => idOf(name) as string as ChannelId) as [ChannelId, ChannelId];
  const flood = Array.from({ length: 9 }, (_, index) => rowOf(`${index}`, 'eve', { content: 'Buy gold' }));
  const rumors = new Map([
    [quiet, [rowOf('hi', 'ann')]],
    [loud, flood],
  ]);
  const seen = new Map([[personOf('ann'), 1]]);
  vi.mocked(loadFirstSeenAuthors).mockResolvedValue(seen);
  const drawn: unknown[] = [];
  const Channels = () => {
    drawn.push(useFirstSeenWhereSuspicious('c'.repeat(64) as CommunityId, rumors));
    return null;
  };
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => {
    root.unmount();
    vi.unstubAllGlobals();
  });
  const draw = () =>
    root.render(
      <AppContext value={settingsOf({})}>
        <QueryClientProvider client={client}>
          <Channels />
        </QueryClientProvider>
      </AppContext>,
    );
  const client = new QueryClient();
  draw();
  await vi.waitFor(() => expect(drawn.at(-1)).toEqual(new Map([[loud, seen]])));
  const [known, { length }] = [drawn.at(-1), drawn];
  draw();
  await vi.waitFor(() => expect(drawn.length).toBeGreaterThan(length));
  expect(drawn.at(-1)).toBe(known);
  expect(loadFirstSeenAuthors).toHaveBeenCalledOnce();
});
