import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { pressButton, showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { KickMembersDialog, type KickMembersDialogProps } from './kick-members-dialog.tsx';

test('a retry includes only the members whom earlier attempts did not kick', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  onTestFinished(() => void vi.unstubAllGlobals());
  const targets = [newMember().pubkey, newMember().pubkey];
  const [kicked, missed] = targets as [Pubkey, Pubkey];
  const onConfirm = vi
    .fn<KickMembersDialogProps['onConfirm']>()
    .mockResolvedValueOnce({ kicked: [kicked], failed: [{ target: missed, message: 'offline' }], skipped: [] })
    .mockRejectedValueOnce(new Error('still offline'))
    .mockResolvedValue({ kicked: [missed], failed: [], skipped: [] });
  const onClose = vi.fn<() => void>();
  onTestFinished(showScreen(<KickMembersDialog {...{ onClose, onConfirm, targets }} />));
  await pressButton('Kick 2 members');
  await pressButton('Retry failed');
  await vi.waitFor(() => expect(document.body.textContent).toContain('still offline'));
  await pressButton('Retry failed');
  await vi.waitFor(() => expect(onClose).toHaveBeenCalled());
  expect(onConfirm.mock.calls.map(([request]) => request.targets)).toEqual([targets, [missed], [missed]]);
});
