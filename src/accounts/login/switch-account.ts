// Adds, selects and removes accounts. The page reloads whenever the active account changes.
import { getActivePubkey, setActivePubkey } from '#src/core/config/active-account.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { addExitLogLine, finishExitLog, startExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { announceAccountExit, runAccountExitHooks } from './account-exit.ts';
import { noteLeftAccount } from './left-accounts.ts';
import type { LoginRecord } from './login-record.ts';
import { loadLogins, readStoredLogins, storeLogins } from './logins.ts';
import { once } from './once.ts';

/** The page reloads after this time, even if something hangs. */
const RELOAD_AT_LATEST_MS = 3_000;
const HOOKS_TIMEOUT_MS = 1_500;

/** The first login on a device takes effect immediately; further ones reload the page with their account. */
export async function addLogin(login: LoginRecord): Promise<void> {
  if ((await readStoredLogins()).length > 0) return addLoginAndSwitch(login);
  await storeLogins([login]);
  await loadLogins();
}

/**
 * A second login of the same type replaces the account's earlier one. Otherwise logging out would lead back to the same
 * account.
 */
async function addLoginAndSwitch(login: LoginRecord): Promise<void> {
  const stored = await readStoredLogins();
  // The key of a new account exists nowhere else. If the device can't store it, the user gets an error and the current
  // account stays.
  await storeLogins([...stored, login]);
  const others = stored.filter(({ pubkey, type }) => pubkey !== login.pubkey || type !== login.type);
  await switchAccount([login, ...others]);
}

export async function switchToLogin(loginId: string): Promise<void> {
  const logins = await readStoredLogins();
  const chosen = logins.find(({ id }) => id === loginId);
  if (chosen) await switchAccount([chosen, ...logins.filter((login) => login !== chosen)]);
}

/** The next page removes the account's data. Does nothing for the only account, which needs a full logout. */
export async function removeLoginAndSwitch(loginId: string): Promise<void> {
  const logins = await readStoredLogins();
  const removed = logins.find(({ id }) => id === loginId);
  const others = logins.filter((login) => login !== removed);
  if (!removed || others.length === 0) return;
  if (!others.some(({ pubkey }) => pubkey === removed.pubkey)) noteLeftAccount(removed.pubkey);
  await switchAccount(others);
}

/** Switches from the active account to the first of these. */
export async function switchAccount(logins: readonly LoginRecord[], path = '/'): Promise<void> {
  const from = getActivePubkey();
  const to = logins[0]?.pubkey ?? null;
  startExitLog('switch', from ?? '');
  const reload = once(() => window.location.assign(path));
  const fallback = setTimeout(reload, RELOAD_AT_LATEST_MS);

  announceAccountExit(from, to);
  addExitLogLine('teardown', 'closing secure channel');
  await runAccountExitHooks('account-change', HOOKS_TIMEOUT_MS);
  // From now on nothing can be signed for the old account. The resets aren't awaited, so that none of them delays the
  // new one.
  void runExitResets();

  addExitLogLine('persist', 'handing over identity');
  const isStored = await storeLogins(logins).then(
    () => true,
    () => false,
  );
  if (isStored) setActivePubkey(to);
  finishExitLog('signing in');
  clearTimeout(fallback);
  reload();
}
