import 'fake-indexeddb/auto';
import { createPortal } from 'react-dom';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setNameDisambiguator } from '#src/core/profiles/distinct-name.ts';
import { disambiguateName, noteAuthorName } from '#src/core/profiles/namesakes.ts';
import { ProfileHookContext } from '#src/shell/ui/people/people-context.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { NotificationItem } from './notification-item.tsx';

const [ALICE, OTHER] = ['a', 'b'].map((digit) => digit.repeat(64)) as [string, string];

test('NotificationItem adds an id to the author’s name if another user has the same name', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false); // Updates happen outside of `act`.
  const metadata = { name: 'Alice' };
  for (const pubkey of [ALICE, OTHER]) noteAuthorName(pubkey, { metadata });
  onTestFinished(setNameDisambiguator(disambiguateName));
  const place = document.createElement('div');
  const row = { kind: 'mention', id: '1', createdAt: 1, unread: true, readKey: '', route: '/', author: OTHER } as const;
  const close = showScreen(
    createPortal(
      <ProfileHookContext value={() => ({ metadata, pending: false })}>
        <NotificationItem row={{ ...row, content: 'Hi', place: { name: 'Tea' } }} source="Tea" onOpen={() => {}} />
      </ProfileHookContext>,
      place,
    ),
  );
  onTestFinished(close);
  await vi.waitFor(() => expect(place.textContent).toContain('Alice#bbbb'));
});
