import '#src/styles/styles.css';
import { createRef } from 'react';
import { expect, test } from 'vitest';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { ReadStateProvider } from '#src/accounts/read-marks/read-state-provider.tsx';
import { MIRA, renderMessages } from '#src/chat/timeline/message/message.fixture.tsx';
import { joinPeerKey } from '../../conversation-key.ts';
import { bareRow } from './assemble-rows.ts';
import { InboxRows } from './inbox-rows.tsx';
import type { ConversationLists } from './use-conversation-lists.ts';

test('a search without matches shows "No results found."', async () => {
  const lists = {
    inbox: [bareRow(joinPeerKey([MIRA]))],
    requests: [],
    isLoading: false,
    old: { events: [], previews: new Map() },
  } as unknown as ConversationLists;
  const rowProps = {
    active: undefined,
    isMediaHeld: () => false,
    scroller: createRef<HTMLDivElement>(),
    onSelect: () => {},
    onContextMenu: () => {},
  };
  const search = (query: string) => (
    <MemoryRouter initialEntries={['/dm']}>
      <ReadStateProvider>
        <InboxRows lists={lists} query={query} rowProps={rowProps} onRequests={() => {}} onStart={() => {}} />
      </ReadStateProvider>
    </MemoryRouter>
  );
  const { screen, update } = await renderMessages(search('mir'));
  await expect.element(screen.getByRole('link', { name: 'Mira' })).toBeVisible();
  expect(screen.getByText('No results found.').element().checkVisibility()).toBe(false);
  update(search('xyz'));
  await expect.element(screen.getByText('No results found.')).toBeVisible();
});
