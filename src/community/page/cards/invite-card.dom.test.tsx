import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { openScreens } from '#src/core/relay/screen-relay.fixture.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { InviteCard } from './invite-card.tsx';

test.each([
  ['do not have it', false],
  ['are held back', true],
])('an invite without a preview links to its own page if its relays %s', async (_, isHeld) => {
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
        <InviteCard url={url} isRelayHeld={() => isHeld} isPictureHeld={() => isHeld} />
      </div>
    </MemoryRouter>,
  );
  const address = () => card?.querySelector('a')?.getAttribute('href');
  await vi.waitFor(() => expect(address()).toBe(url.slice('https://a.example'.length)));
  expect(called.includes('hidden.example')).toBe(!isHeld);
  close();
});

test('the picture of an invite is not requested from a held-back host', async () => {
  const relay = await startTestRelay();
  onTestFinished(() => relay.close());
  openScreens(
    class extends WebSocket {
      constructor() {
        super(relay.url);
      }
    },
  );
  const fetched = vi.fn<(url: string) => Promise<never>>(() => Promise.reject(new Error('offline')));
  vi.stubGlobal('fetch', fetched);
  const isAsked = () => fetched.mock.calls.some(([url]) => String(url).includes('watching.example'));
  signIn(newMember());
  const places = ['wss://relay.example'];
  const harbour = new InvitedCommunity(places);
  const hex = (letter: string) => letter.repeat(64);
  const icon = { url: 'https://watching.example/1', key: hex('4'), nonce: '5'.repeat(32), hash: hex('6') };
  relay.add(await harbour.bundleEvent({ icon }), await harbour.newChannel('quay'));
  const url = buildInviteLink('https://a.example', harbour.link.pk, harbour.token, places);
  const showCard = async (isHeld: boolean) => {
    let card: HTMLElement | null = null;
    const close = showScreen(
      <MemoryRouter>
        <div ref={(element) => void (card = element ?? card)}>
          <InviteCard url={url} isRelayHeld={() => false} isPictureHeld={() => isHeld} />
        </div>
      </MemoryRouter>,
    );
    onTestFinished(close);
    await vi.waitFor(() => expect(card?.textContent).toContain('Harbour'), 5_000);
  };
  await showCard(true);
  expect(isAsked()).toBe(false);
  await showCard(false);
  await vi.waitFor(() => expect(isAsked()).toBe(true));
});
