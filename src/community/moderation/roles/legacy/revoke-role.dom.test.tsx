import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { ChannelRekeyRequest } from '#src/community/sync/rekey/types.ts';
import type { Community, Grant, Role } from '#src/community/protocol/types.ts';
import { RevokeRole } from './revoke-role.tsx';

const [owner, bob] = ['1', '2'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey];
const channelIdHex = 'c'.repeat(64) as ChannelId;
const role: Role = {
  roleId: 'a'.repeat(64),
  name: 'Guests',
  position: 3,
  permissions: 0n,
  scope: { kind: 'channel', channelId: channelIdHex },
  color: 0,
};
const { rekeyChannel, saveRole, setMemberRoles } = vi.hoisted(() => ({
  rekeyChannel: vi.fn<(request: ChannelRekeyRequest) => Promise<void>>(),
  saveRole: vi.fn<() => Promise<void>>(),
  setMemberRoles: vi.fn<() => Promise<void>>(),
}));
vi.mock('#src/community/admin/roles/use-roles.ts', () => {
  const channel = { channelIdHex: 'c'.repeat(64), isPrivate: true, deleted: false, name: 'cellar', metadata: {} };
  const folded = { channels: new Map([['c', channel]]), banned: new Set() };
  return { useRoles: () => ({ folded, saveRole, setMemberRoles }) };
});
vi.mock('#src/community/admin/keys/use-channel-rekey.ts', () => ({
  useChannelRekey: () => ({ canRekeyChannel: true, rekeyChannel }),
}));

test('retrying to revoke a role also repeats the change of channel keys that failed', async () => {
  rekeyChannel.mockReset().mockRejectedValueOnce(new Error('offline')).mockResolvedValue();
  saveRole.mockReset().mockRejectedValueOnce(new Error('offline')).mockResolvedValue();
  const community = { privateChannels: [{ id: new Uint8Array(32).fill(0xcc) }] } as unknown as Community;
  const close = vi.fn<() => void>();
  const page = document.createElement('div');
  const root = createRoot(page);
  const press = async (grants: readonly Grant[]) => {
    const actor = { roster: { roles: [role], grants }, me: owner, owner };
    await act(async () => root.render(<RevokeRole {...{ actor, community, role }} onClose={close} />));
    await act(async () => [...page.querySelectorAll('button')].at(-1)!.click());
  };
  await press([{ member: bob, roleIds: [role.roleId] }]);
  expect(page.textContent).toContain('1 of 1 grants were stripped');
  await press([]);
  expect(rekeyChannel.mock.lastCall?.[0]).toMatchObject({ channelIdHex, removedTargets: [bob] });
  expect([rekeyChannel.mock.calls.length, close.mock.calls.length]).toEqual([2, 1]);
  act(() => root.unmount());
});
