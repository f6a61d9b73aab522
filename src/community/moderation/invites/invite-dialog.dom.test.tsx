import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { createInviteLink } from '#src/community/admin/invites/create-invite-link.ts';
import { openInvite } from '#src/community/admin/join/open-invite.ts';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { startTestRelay } from '../../../../test/network/relay.ts';
import { InviteDialog } from './invite-dialog.tsx';

const me = newMember();

test.each([
  ['a member who can create invites gets links', true, 'Or share a link'],
  ['other members see who creates the links', false, 'Invite links are made by the staff here.'],
])('InviteDialog: %s', async (_, createInvite, text) => {
  await openScreenRelay();
  signIn(me);
  const control = { liveInviteLinks: new Set(), roster: { roles: [], grants: [] } };
  const page = { can: { createInvite }, control, me: me.pubkey, name: 'Knitters' } as unknown as CommunityPage;
  onTestFinished(
    showScreen(
      <CommunityPageContext value={page}>
        <InviteDialog onClose={() => {}} />
      </CommunityPageContext>,
    ),
  );
  await vi.waitFor(() => expect(document.body.textContent).toContain(text), 5_000);
});

test('“Invite” copies the existing link while its keys and relays are current, or else a new one', async () => {
  const device = await openSignedInDevice({ owner: me });
  const copied: string[] = [];
  vi.stubGlobal('navigator', { clipboard: { writeText: async (text: string) => void copied.push(text) } });
  onTestFinished(() => void vi.unstubAllGlobals());
  const old = await createInviteLink(device.access());
  const control = await device.state();
  const invite = async (change: object) => {
    const community = { ...device.community, ...change };
    const page = { can: { createInvite: true }, community, control, me: me.pubkey, name: 'Harbour' };
    const close = showScreen(
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <InviteDialog onClose={() => {}} />
      </CommunityPageContext>,
      device.queryClient,
    );
    const count = copied.length;
    const button = await vi.waitFor(() => {
      const found = [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Invite');
      expect(found?.disabled).toBe(false);
      return found!;
    }, 5_000);
    button.click();
    await vi.waitFor(() => expect(copied).toHaveLength(count + 1), 5_000);
    close();
    return copied.at(-1)!;
  };
  expect(await invite({})).toBe(old);
  const fresh = await invite({ root: new Uint8Array(32).fill(9), rootEpoch: 1n });
  expect((await openInvite(device.pool, parseInviteLink(fresh)!, device.urls)).root_epoch).toBe(1);
  // A person who opens a link with relays that the community has left may not reach any of them.
  expect(await invite({ relays: [device.urls[1]] })).toBe(old);
  const moved = await startTestRelay();
  onTestFinished(() => moved.close());
  expect(await invite({ relays: [moved.url] })).not.toBe(old);
});
