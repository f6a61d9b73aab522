import 'fake-indexeddb/auto';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { expect, test, vi } from 'vitest';

import { createNsecLogin } from '#src/accounts/login/login-record.ts';
import { loadLogins, storeLogins } from '#src/accounts/login/logins.ts';
import { composerKeyOf, saveComposerDraft } from '#src/chat/composer/draft/composer-drafts.ts';
import { putOutboxEntry } from '#src/community/sync/outbox/channel-outbox.ts';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { PageMain } from '../page-main.tsx';

test('a missing channel shows the unsent texts written for it, and no text box', async () => {
  const channelId = 'c'.repeat(64);
  const login = createNsecLogin(nsecEncode(generateSecretKey()));
  await storeLogins([login]);
  await loadLogins();
  saveComposerDraft(composerKeyOf(undefined, channelId, 'thread:1'), { content: 'Between us: the key lies' });
  const sent = { viewer: login.pubkey, channelIdHex: channelId, kind: 9, content: 'The lamp is out', state: 'failed' };
  putOutboxEntry({ ...sent, rumorId: 'e'.repeat(64), tags: [], relays: [] } as never, false);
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
    () => expect(place.textContent).toMatch(/This channel isn't here.*The lamp is out\s+Between us: the key lies/),
    10_000,
  );
  expect(place.querySelector('textarea')).toBeNull();
  act(() => root.unmount());
});
