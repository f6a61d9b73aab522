import { clearKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { getLogins, readStoredLogins } from '#src/accounts/login/logins.ts';
import { removeLoginAndSwitch } from '#src/accounts/login/switch-account.ts';
import { fullLogout } from './full-logout.ts';

/** Logs out the active account. The next account becomes active. After the last one, the device is wiped. */
export async function logOut(): Promise<void> {
  const [active] = getLogins();
  if (active) clearKeyBackupPending(active.pubkey); // The key is gone, so there is nothing to back up.
  // Another tab may have added an account, whose data a wipe would delete too.
  const stored = await readStoredLogins().catch(getLogins);
  if (active && stored.some(({ id }) => id !== active.id)) await removeLoginAndSwitch(active.id);
  else await fullLogout(active?.pubkey ?? null);
}
