import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ChannelPermissionsEditor } from './channel-permissions-editor.tsx';

test('a member added to a private channel gets the permission to view it', async () => {
  const [owner, mira] = [newMember(), newMember()];
  const { url } = await openScreenRelay();
  signIn(owner);
  const { community } = new InvitedCommunity([url], owner);
  const control = controlStateWith({ ownerHex: owner.pubkey });
  const page = { channels: [], community, control, me: owner.pubkey, members: [], owner: owner.pubkey };
  const scope = { kind: 'channel', idHex: 'a1'.repeat(32), name: 'crew' } as never;
  onTestFinished(
    showScreen(
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <ChannelPermissionsEditor letsIn scope={scope} onClose={() => {}} />
      </CommunityPageContext>,
    ),
  );
  const dialog = await vi.waitFor(() => {
    const found = document.querySelector('[role=dialog]');
    expect(found?.querySelector('form input')).toBeTruthy();
    return found!;
  });
  const save = [...dialog.querySelectorAll('button')].find(({ textContent }) => textContent === 'Save');
  const canSave = () => save?.getAttribute('aria-disabled') === 'false';
  expect(canSave()).toBe(false);
  const input = dialog.querySelector<HTMLInputElement>('form input')!;
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(input, mira.pubkey);
  input.dispatchEvent(new Event('input', { bubbles: true }));
  await vi.waitFor(() => {
    input.form!.requestSubmit();
    expect(canSave()).toBe(true);
  }, 5_000);
  const choice = dialog.querySelector('[aria-label="View channels"] input:checked');
  expect(choice?.closest('label')?.textContent).toBe('Allow');
});
