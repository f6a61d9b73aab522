import 'fake-indexeddb/auto';
import type { QueryClient } from '@tanstack/react-query';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openSignedInDevice } from '#src/community/admin/signed-in-device.fixture.ts';
import { showScreen } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { sleep } from '#src/core/clock.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { useLeaving } from './use-leaving.tsx';

const logOut = vi.hoisted(() => vi.fn<() => Promise<void>>(async () => {}));
vi.mock('#src/onboarding/logout/log-out.ts', () => ({ logOut }));

const me = newMember();

/** Opens an account's menu and returns what leaves the account. */
async function openMenu(queryClient: QueryClient) {
  let leave: ReturnType<typeof useLeaving>['leave'] | undefined;
  function Menu() {
    const leaving = useLeaving(() => {});
    leave = leaving.leave;
    return leaving.dialog;
  }
  onTestFinished(showScreen(<Menu />, queryClient));
  await vi.waitFor(() => expect(leave).toBeDefined());
  return leave!;
}

test('before a logout, a device that cannot read its data says that something may be lost', async () => {
  const { queryClient } = await openSignedInDevice({ owner: me });
  const leave = await openMenu(queryClient);
  const list = vi.spyOn(getLocalDb().kv, 'list').mockRejectedValue(new Error('unreadable'));
  onTestFinished(() => list.mockRestore());
  void leave();
  await vi.waitFor(
    () => expect(document.body.textContent).toContain('can’t tell whether everything has been sent'),
    10_000,
  );
  expect(logOut).not.toHaveBeenCalled();
});

test('before a switch of accounts, it says that changes wait which none of the account’s relays has', async () => {
  const { owner, queryClient } = await openSignedInDevice({ owner: me });
  const list = { id: 'e1', pubkey: owner.pubkey, kind: 10_000, created_at: 1, tags: [], content: '', sig: 'signed' };
  await enqueueOutbox(list, undefined, ['ws://localhost:1']);
  const leave = await openMenu(queryClient);
  // The account has left this relay.
  await leave('another account');
  await sleep(50);
  expect(document.body.textContent).not.toContain('when you come back to this account');
  setWireInputs('test', [{ relay: 'ws://localhost:1', filters: [{}] }]);
  onTestFinished(() => setWireInputs('test', []));
  void leave('another account');
  await vi.waitFor(() => expect(document.body.textContent).toContain('when you come back to this account'), 10_000);
});
