// Browsers can delete the key that opens the logins, for example when the disk is full.
import { getLocalDb } from '#src/core/store/local-db.ts';
import { restoreVaultKey } from '#src/core/vault/restore-vault-key.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { hasKey, type LoginRecord, openLoginKey } from './login-record.ts';
import { getLogins, loadLogins, readStoredLogins, storeLogins } from './logins.ts';
import { addLostLogins, forgetLostLogins, lostLogins } from './lost-logins.ts';
import { switchAccount } from './switch-account.ts';

/** Signs out the accounts whose key is lost, and signs in those whose key has returned. */
export async function recoverLogins(): Promise<void> {
  await returnFoundLogins();
  await leaveUnreadableLogins();
}

/** Stores again what this page still has, so that the next one can return the login. */
export async function restoreLocalData(): Promise<void> {
  await restoreVaultKey();
  await getLocalDb().kv.get(''); // Reconnects to the device database, which restores its entries.
}

/** A tab that was frozen when the browser deleted the key may have restored it. */
async function returnFoundLogins(): Promise<void> {
  const lost = lostLogins();
  if (lost.length === 0) return;
  const stored = await readStoredLogins();
  // The user may have signed in again.
  const usable = await whereReadable(true, stored);
  const isReplaced = ({ pubkey, type }: LoginRecord) =>
    usable.some((login) => login.pubkey === pubkey && login.type === type);
  const found = (await whereReadable(true, lost)).filter((login) => !isReplaced(login));
  if (found.length > 0) await storeLogins([...stored, ...found]);
  forgetLostLogins((login) => isReplaced(login) || found.some(({ id }) => id === login.id));
  if (found.length > 0) await loadLogins();
}

/**
 * Browsers can lose the key that seals secrets but keep the rest. Accounts whose secret key is lost that way can't do
 * anything, so they must not appear signed in.
 */
async function leaveUnreadableLogins(): Promise<void> {
  const [active] = getLogins();
  const stored = await readStoredLogins();
  const lost = await whereReadable(false, stored);
  if (lost.length === 0) return;
  if (!addLostLogins(lost)) return;
  const others = stored.filter((login) => !lost.includes(login));
  await storeLogins(others); // Rejects when nothing can be stored: then reloading wouldn't change anything.
  if (lost.some(({ id }) => id === active?.id)) await switchAccount(others);
  else await loadLogins();
}

/** Leaves out those for which this can't be determined now, because the device's secrets are unavailable. */
async function whereReadable(expected: boolean, logins: readonly LoginRecord[]): Promise<LoginRecord[]> {
  const readability = logins.map(async (login) => {
    if (!hasKey(login)) return true;
    return openLoginKey(login).then(
      () => true,
      (error: unknown) => (error instanceof VaultError && error.code !== 'unreadable' ? undefined : false),
    );
  });
  const results = await Promise.all(readability);
  return logins.filter((_, at) => results[at] === expected);
}
