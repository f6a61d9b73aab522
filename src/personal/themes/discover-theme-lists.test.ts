import { QueryClient } from '@tanstack/react-query';
import { expect, test } from 'vitest';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { DISCOVER_THEMES_KEY } from '#src/core/names/query-keys.ts';
import { removeFromDiscover, showInDiscover } from './discover-theme-lists.ts';

const theme = (id: string, d: string): Rumor => ({
  id: id as EventId,
  pubkey: 'ana' as Pubkey,
  kind: 36_767,
  created_at: 1,
  content: '',
  tags: [['d', d]],
});

test('the cached Discover lists show a new, changed or deleted theme immediately', () => {
  const queryClient = new QueryClient();
  const [all, found] = ['', 'sea'].map((search) => [...DISCOVER_THEMES_KEY, [], '', search]);
  for (const queryKey of [all!, found!]) {
    const pages = [{ events: [theme('rust', 'rust')] }, { events: [theme('sea', 'sea')] }];
    queryClient.setQueryData(queryKey, { pages, pageParams: [] });
  }
  const shown = () =>
    [all!, found!].map((queryKey) =>
      queryClient
        .getQueryData<{ pages: { events: Rumor[] }[] }>(queryKey)
        ?.pages.flatMap(({ events }) => events.map(({ id }) => id)),
    );
  showInDiscover(queryClient, theme('moss', 'moss'), false);
  expect(shown()).toEqual([
    ['moss', 'rust', 'sea'],
    ['rust', 'sea'],
  ]);
  showInDiscover(queryClient, theme('deep sea', 'sea'), true);
  removeFromDiscover(queryClient, theme('rust', 'rust'));
  expect(shown()).toEqual([['deep sea', 'moss'], ['deep sea']]);
});
