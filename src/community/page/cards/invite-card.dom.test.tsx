import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { InviteCard } from './invite-card.tsx';

test('an invite that its relays do not show to strangers leads to its own page, where one can look closer', async () => {
  const relay = await startTestRelay();
  onTestFinished(() => relay.close());
  openScreens(
    class extends WebSocket {
      constructor() {
        super(relay.url);
      }
    },
  );
  signIn(newMember());
  const url = buildInviteLink('https://a.example', newMember().pubkey, new Uint8Array(16), ['wss://hidden.example']);
  let card: HTMLElement | null = null;
  const close = showScreen(
    <MemoryRouter>
      <div ref={(element) => void (card = element ?? card)}>
        <InviteCard url={url} />
      </div>
    </MemoryRouter>,
  );
  const address = () => card?.querySelector('a')?.getAttribute('href');
  await vi.waitFor(() => expect(address()).toBe(url.slice('https://a.example'.length)));
  close();
});
