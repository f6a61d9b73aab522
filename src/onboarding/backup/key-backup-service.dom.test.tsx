import 'fake-indexeddb/auto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { setKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { markNewDatabase } from '#src/core/store/new-database.ts';
import { newMember } from '#src/community/sync/channel.fixture.ts';
import { showScreen, signIn } from '#src/community/sync/control/signed-in-screen.fixture.tsx';
import { KeyBackupService } from './key-backup-service.tsx';

test('after the browser has deleted the database, the user is asked immediately to save a new key', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', false);
  const me = newMember();
  signIn(me);
  setKeyBackupPending(me.pubkey);
  onTestFinished(showScreen(<KeyBackupService />));
  await vi.waitFor(() => {
    markNewDatabase({ put: () => {} } as unknown as IDBObjectStore, true); // Unheard until the service has started.
    expect(document.body.textContent).toContain('back up your secret key');
  });
});
