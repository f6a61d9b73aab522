import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { InviteDialog } from './invite-dialog.tsx';

test.each([
  ['whoever may create invites gets links, whatever else they may do', true, 'Or share a link'],
  ['everybody else reads who makes them', false, 'Invite links are made by the staff here.'],
])('%s', async (_, createInvite, text) => {
  await openScreenRelay();
  const me = newMember();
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
