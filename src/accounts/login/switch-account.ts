// Adding, choosing and removing accounts. The page starts again with each change of the active one.
import { getActivePubkey, setActivePubkey } from '#src/core/config/active-account.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { addExitLogLine, finishExitLog, startExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { announceAccountExit, runAccountExitHooks } from './account-exit.ts';
import { noteLeftAccount } from './left-accounts.ts';
import type { LoginRecord } from './login-record.ts';
import { loadLogins, readStoredLogins, storeLogins } from './logins.ts';
import { once } from './once.ts';

/** Whatever hangs, the page starts again by then. */
const RELOAD_AT_LATEST_MS = 3_000;
const HOOKS_TIMEOUT_MS = 1_500;

/** The first login of a device takes effect at once; a further one starts the page again as its account. */
export async function addLogin(login: LoginRecord): Promise<void> {
  if ((await readStoredLogins()).length > 0) return addLoginAndSwitch(login);
  await storeLogins([login]);
  await loadLogins();
}

/** Logging in once more in the same way replaces the earlier login: logging out would otherwise lead back into the account. */
export async function addLoginAndSwitch(login: LoginRecord): Promise<void> {
  const stored = await readStoredLogins();
  // A new account's key exists nowhere else. Where the device can't keep it, the person hears so, and nothing is left.
  await storeLogins([...stored, login]);
  const others = stored.filter(({ pubkey, type }) => pubkey !== login.pubkey || type !== login.type);
  await switchAccount([login, ...others]);
}

export async function switchToLogin(loginId: string): Promise<void> {
  const logins = await readStoredLogins();
  const chosen = logins.find(({ id }) => id === loginId);
  if (chosen) await switchAccount([chosen, ...logins.filter((login) => login !== chosen)]);
}

/** The next page removes what the account leaves. Does nothing for the only one, which leaves with the full logout. */
export async function removeLoginAndSwitch(loginId: string): Promise<void> {
  const logins = await readStoredLogins();
  const removed = logins.find(({ id }) => id === loginId);
  const others = logins.filter((login) => login !== removed);
  if (!removed || others.length === 0) return;
  if (!others.some(({ pubkey }) => pubkey === removed.pubkey)) noteLeftAccount(removed.pubkey);
  await switchAccount(others);
}

/** Leaves the active account for the first of these. */
export async function switchAccount(logins: readonly LoginRecord[], path = '/'): Promise<void> {
  const from = getActivePubkey();
  const to = logins[0]?.pubkey ?? null;
  startExitLog('switch', from ?? '');
  const reload = once(() => window.location.assign(path));
  const fallback = setTimeout(reload, RELOAD_AT_LATEST_MS);

  announceAccountExit(from, to);
  addExitLogLine('teardown', 'closing secure channel');
  await runAccountExitHooks('account-change', HOOKS_TIMEOUT_MS);
  // From here on nothing can be signed for the old account. None of the resets may keep the new one waiting.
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
