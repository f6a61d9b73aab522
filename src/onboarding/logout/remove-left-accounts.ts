import { leftAccounts, settleLeftAccount } from '#src/accounts/login/left-accounts.ts';
import { readStoredLogins } from '#src/accounts/login/logins.ts';
import { sleep } from '#src/core/clock.ts';
import { LEFT_ACCOUNTS_LOCK } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';

/** A device that hangs must not keep the other accounts out. */
const TIMEOUT_MS = 10_000;

/** Runs before anything reads what accounts have stored. What fails is tried again at the next start. */
export async function removeLeftAccounts(): Promise<void> {
  if (leftAccounts().length === 0) return;
  const removing = withTabLock(LEFT_ACCOUNTS_LOCK, async () => {
    const remaining = (await readStoredLogins()).map(({ pubkey }) => pubkey);
    const { eraseAccount } = await import('./erase-account.ts');
    for (const pubkey of leftAccounts()) {
      // Its login may not have been removed after all, or somebody has logged in with it again.
      if (!remaining.includes(pubkey)) await eraseAccount(pubkey, remaining);
      settleLeftAccount(pubkey);
    }
  });
  const failed = (error: unknown) => console.warn('The data of an account could not be removed:', error);
  await Promise.race([removing.catch(failed), sleep(TIMEOUT_MS)]);
}
