import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { composerKeyOf, saveComposerDraft } from '#src/chat/composer/draft/composer-drafts.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { PageMain } from '../page-main.tsx';

test('a channel that is gone leaves what was written for it, and no text box', async () => {
  const channelId = 'c'.repeat(64);
  saveComposerDraft(composerKeyOf(undefined, channelId, 'thread:1'), { content: 'Between us: the key lies' });
  const page = { channels: [], channel: undefined, control: {} } as unknown as CommunityPage;
  const place = document.createElement('div');
  const root = createRoot(place);
  const route = { kind: 'tavrine', communityId: 'd'.repeat(64), channelId, threadRoot: '1' } as const;
  await act(async () =>
    root.render(
      <CommunityPageContext value={page}>
        <PageMain route={route} />
      </CommunityPageContext>,
    ),
  );
  await vi.waitFor(
    () => expect(place.textContent).toMatch(/This channel isn't here.*Between us: the key lies/),
    10_000,
  );
  expect(place.querySelector('textarea')).toBeNull();
  act(() => root.unmount());
});
