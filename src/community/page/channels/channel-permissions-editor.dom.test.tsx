import 'fake-indexeddb/auto';
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { PermissionOverwrite } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { pressButton, showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { ChannelPermissionsEditor } from './channel-permissions-editor.tsx';

test('a member added to a private channel gets the permission to view it, until the rule is removed', async () => {
  const [owner, mira] = [newMember(), newMember()];
  const { url } = await openScreenRelay();
  signIn(owner);
  const { community } = new InvitedCommunity([url], owner);
  const scope = { kind: 'channel', idHex: 'a1'.repeat(32), name: 'crew' } as never;
  let store: (overwrites: readonly PermissionOverwrite[]) => void = () => {};
  function Page() {
    const [overwrites, setOverwrites] = useState<readonly PermissionOverwrite[]>([]);
    store = setOverwrites;
    const control = controlStateWith({ ownerHex: owner.pubkey, roster: { roles: [], grants: [], overwrites } });
    const page = { channels: [], community, control, me: owner.pubkey, members: [], owner: owner.pubkey };
    return (
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <ChannelPermissionsEditor letsIn scope={scope} onClose={() => {}} />
      </CommunityPageContext>
    );
  }
  onTestFinished(showScreen(<Page />));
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
  const choice = () =>
    dialog.querySelector('[aria-label="View channels"] input:checked')?.closest('label')?.textContent;
  expect(choice()).toBe('Allow');

  const target = { kind: 'member', id: mira.pubkey } as const;
  store([{ scope: 'a1'.repeat(32), target, allow: PERMISSIONS.VIEW_CHANNEL, deny: 0n }]);
  await pressButton('Remove rule');
  store([]);
  await vi.waitFor(() => expect(dialog.textContent).not.toContain('Remove rule'));
  expect([choice(), canSave()]).toEqual(['Inherit', false]);
});
