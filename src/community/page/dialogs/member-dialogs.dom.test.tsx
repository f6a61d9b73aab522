import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { buildInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { BanDialog } from './member-dialogs.tsx';

const [me, mallory] = [newMember(), newMember()];

test.each([
  ['stays valid, as do the keys', me, 'the community keeps its keys'],
  ['ends if its creator is banned', mallory, "Newcomers can't come in until the settings name a new one"],
])('the ban dialog says that the site’s invite link %s', async (_, maker, text) => {
  const { url } = await openScreenRelay();
  signIn(me);
  const door = newMember().pubkey;
  const link = buildInviteLink('https://ostrel.example', door, new Uint8Array(16), []);
  vi.stubGlobal('ENV', { OSTREL_APPLY: '', OSTREL_INVITE_URL: link });
  onTestFinished(() => void vi.unstubAllGlobals());
  const { community } = new InvitedCommunity([url], me);
  const control = controlStateWith({ ownerHex: me.pubkey, registriesByCreator: new Map([[maker.pubkey, [door]]]) });
  const [onClose, onDone] = [vi.fn<() => void>(), vi.fn<() => void>()];
  const page = { channels: [], community, control, me: me.pubkey, members: [] };
  onTestFinished(
    showScreen(
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <BanDialog targets={[mallory.pubkey]} onClose={onClose} onDone={onDone} />
      </CommunityPageContext>,
    ),
  );
  await vi.waitFor(() => expect(document.body.textContent).toContain(text), 5_000);
  expect(document.body.textContent.match(/keeps its keys|can't come in/g)).toHaveLength(1);
  // Cancelling keeps the selection.
  [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Cancel')?.click();
  expect([onClose, onDone].map(({ mock }) => mock.calls.length)).toEqual([1, 0]);
});
