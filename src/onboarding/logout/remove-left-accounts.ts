import { leftAccounts, settleLeftAccount } from '#src/accounts/login/left-accounts.ts';
import { readStoredLogins } from '#src/accounts/login/logins.ts';
import { sleep } from '#src/core/clock.ts';
import { LEFT_ACCOUNTS_LOCK } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';

/** The other accounts must be usable even if the device's storage hangs. */
const TIMEOUT_MS = 10_000;

/** Runs before anything reads what accounts have stored. If it fails, the next start tries again. */
export async function removeLeftAccounts(): Promise<void> {
  if (leftAccounts().length === 0) return;
  const removing = withTabLock(LEFT_ACCOUNTS_LOCK, async () => {
    const remaining = (await readStoredLogins()).map(({ pubkey }) => pubkey);
    const { eraseAccount } = await import('./erase-account.ts');
    for (const pubkey of leftAccounts()) {
      // The login may not have been removed after all, or the user has logged in again.
      if (!remaining.includes(pubkey)) await eraseAccount(pubkey, remaining);
      settleLeftAccount(pubkey);
    }
  });
  const failed = (error: unknown) => console.warn('The data of an account could not be removed:', error);
  await Promise.race([removing.catch(failed), sleep(TIMEOUT_MS)]);
}
