import { clearKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { getLogins, readStoredLogins } from '#src/accounts/login/logins.ts';
import { removeLoginAndSwitch } from '#src/accounts/login/switch-account.ts';
import { fullLogout } from './full-logout.ts';

/** Signs the active account out. The next account takes its place; after the last one the device is wiped. */
export async function logOut(): Promise<void> {
  const [active] = getLogins();
  if (active) clearKeyBackupPending(active.pubkey); // Nobody is reminded of a key that is no longer here.
  // Another tab may have added an account, whose data a wipe would take along.
  const stored = await readStoredLogins().catch(getLogins);
  if (active && stored.some(({ id }) => id !== active.id)) await removeLoginAndSwitch(active.id);
  else await fullLogout(active?.pubkey ?? null);
}
