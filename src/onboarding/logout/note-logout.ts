import { clearKeyBackupPending } from '#src/accounts/login/key-backup-reminder.ts';
import { noteLeftAccount } from '#src/accounts/login/left-accounts.ts';
import { getLogins, readStoredLogins, storeLogins } from '#src/accounts/login/logins.ts';
import { switchAccount } from '#src/accounts/login/switch-account.ts';
import { logOut } from './log-out.ts';
import { beginWipe } from './owed-wipe.ts';

/**
 * For a logout that the user is told about before it happens: if the page is closed until then, the next start finishes
 * it. Resolves to a function that logs out.
 */
export async function noteLogout(): Promise<() => Promise<void>> {
  const [active] = getLogins();
  const stored = await readStoredLogins();
  const others = stored.filter(({ id }) => id !== active?.id);
  if (!active || others.length === 0) {
    beginWipe();
    return logOut;
  }
  clearKeyBackupPending(active.pubkey);
  if (!others.some(({ pubkey }) => pubkey === active.pubkey)) noteLeftAccount(active.pubkey);
  await storeLogins(others);
  // Another tab may add an account until then.
  return async () => switchAccount(await readStoredLogins());
}
