import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { useLeaving } from './use-leaving.tsx';

const logOut = vi.hoisted(() => vi.fn<() => Promise<void>>(async () => {}));
vi.mock('#src/onboarding/logout/log-out.ts', () => ({ logOut }));

test('before a logout, a device that cannot read its data says that something may be lost', async () => {
  const { queryClient } = await openSignedInDevice();
  let leave: (() => Promise<void> | undefined) | undefined;
  function Menu() {
    const leaving = useLeaving(() => {});
    leave = () => leaving.leave();
    return leaving.dialog;
  }
  onTestFinished(showScreen(<Menu />, queryClient));
  await vi.waitFor(() => expect(leave).toBeDefined());
  const list = vi.spyOn(getLocalDb().kv, 'list').mockRejectedValue(new Error('unreadable'));
  onTestFinished(() => list.mockRestore());
  void leave?.();
  await vi.waitFor(
    () => expect(document.body.textContent).toContain('can’t tell whether everything has been sent'),
    10_000,
  );
  expect(logOut).not.toHaveBeenCalled();
});
