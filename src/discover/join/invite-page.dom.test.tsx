import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { MemoryRouter } from '#src/shell/routes/memory-router.fixture.tsx';
import { PageIdContext } from '#src/shell/routes/router.tsx';
import { UnvouchedRootError } from '#src/community/admin/join/join-errors.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { InvitePage } from './invite-page.tsx';

const { communityId, join } = vi.hoisted(() => {
  const id = 'c'.repeat(64);
  Object.assign(globalThis, { ENV: { OSTREL_COMMUNITY_ID: id } });
  return { communityId: id, join: vi.fn<(input: object) => Promise<object>>() };
});
vi.mock('#src/community/admin/join/use-create-and-join.ts', () => {
  const bundle = { community_id: communityId, name: 'Harbour', channels: [], relays: [] };
  const preview = async () => ({ communityId, name: 'Harbour', channelCount: 0, relays: [], bundle });
  return { invitePreviewKey: () => ['preview'], useCreateAndJoin: () => ({ isJoining: false, join, preview }) };
});
// It needs browser features that are missing here.
vi.mock('./invite-wave-field.tsx', () => ({ InviteWaveField: () => null }));

test('InvitePage joins through an unsigned invite only after the user trusts its creator', async () => {
  await openScreenRelay();
  signIn(newMember());
  join.mockRejectedValueOnce(new UnvouchedRootError()).mockResolvedValue({ name: 'Harbour' });
  const url = new URL(buildInviteLink('https://ostrel.example', newMember().pubkey, new Uint8Array(16), []));
  let page: HTMLElement | null = null;
  onTestFinished(
    showScreen(
      <MemoryRouter initialEntries={[url.pathname + url.hash]}>
        <PageIdContext value={url.pathname.split('/').at(-1)!}>
          <div ref={(element) => void (page = element ?? page)}>
            <InvitePage />
          </div>
        </PageIdContext>
      </MemoryRouter>,
    ),
  );
  const press = (text: string) =>
    vi.waitFor(() => {
      const button = [...(page?.querySelectorAll('button') ?? [])].find(({ textContent }) => textContent === text);
      expect(button?.disabled).toBe(false);
      button!.click();
    }, 5_000);
  await press('Accept invite');
  await press('I trust them, join');
  await vi.waitFor(() => expect(join).toHaveBeenCalledTimes(2));
  expect(join.mock.calls.map(([input]) => input)).toMatchObject([{ isTrusted: false }, { isTrusted: true }]);
});
