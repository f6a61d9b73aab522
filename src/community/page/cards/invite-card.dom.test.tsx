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

test.each([
  ['are asked', false],
  ['wait, since nobody here uses them', true],
])('an invite whose relays %s leads to its own page, where one can look closer', async (_, isHeld) => {
  const relay = await startTestRelay();
  onTestFinished(() => relay.close());
  const called: string[] = [];
  openScreens(
    class extends WebSocket {
      constructor(url: string) {
        called.push(new URL(url).host);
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
        <InviteCard url={url} isRelayHeld={() => isHeld} />
      </div>
    </MemoryRouter>,
  );
  const address = () => card?.querySelector('a')?.getAttribute('href');
  await vi.waitFor(() => expect(address()).toBe(url.slice('https://a.example'.length)));
  expect(called.includes('hidden.example')).toBe(!isHeld);
  close();
});
