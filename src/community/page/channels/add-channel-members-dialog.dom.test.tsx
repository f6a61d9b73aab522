import 'fake-indexeddb/auto';
import { useState } from 'react';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openScreenRelay } from '#src/core/relay/screen-relay.fixture.ts';
import { InvitedCommunity } from '#src/community/admin/invited-community.fixture.ts';
import { controlStateWith } from '#src/community/protocol/rules/control-state.fixture.ts';
import type { CommunityChannel, Role } from '#src/community/protocol/types.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { type CommunityPage, CommunityPageContext } from '#src/community/view/community-page.ts';
import { AddChannelMembersDialog } from './add-channel-members-dialog.tsx';

test('members can still be added after another device has deleted the chosen role', async () => {
  const [owner, mira] = [newMember(), newMember()];
  const { url } = await openScreenRelay();
  signIn(owner);
  const { community } = new InvitedCommunity([url], owner);
  const channel = { idHex: 'a1'.repeat(32), name: 'crew', isPrivate: true } as CommunityChannel;
  const roles = ['Ropes', 'Ladders'].map((name, at): Role => {
    const scope = { kind: 'channel', channelId: channel.idHex } as const;
    return { roleId: `b${at}`.repeat(32), name, position: at + 1, permissions: 0n, scope, color: 0 };
  });
  let deleteFirst: () => void = () => {};
  function Page() {
    const [left, setLeft] = useState(roles);
    deleteFirst = () => setLeft(roles.slice(1));
    const control = controlStateWith({ ownerHex: owner.pubkey, roster: { roles: left, grants: [] } });
    const page = { channels: [channel], community, control, me: owner.pubkey, members: [mira.pubkey] };
    return (
      <CommunityPageContext value={page as unknown as CommunityPage}>
        <AddChannelMembersDialog channel={channel} onClose={() => {}} />
      </CommunityPageContext>
    );
  }
  onTestFinished(showScreen(<Page />));
  const addButton = () => document.querySelector<HTMLButtonElement>('[role=dialog] button[aria-label^=Add]');
  await vi.waitFor(() => expect(addButton()?.disabled).toBe(false));
  deleteFirst();
  await vi.waitFor(() =>
    expect(document.querySelector('[role=dialog]')?.textContent).toContain('grants the Ladders role'),
  );
  expect(addButton()?.disabled).toBe(false);
});
