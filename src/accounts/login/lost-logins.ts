// Logins whose key the browser has deleted. They stay stored, because a tab that was frozen meanwhile can restore it.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { LOCKED_LOGIN_KEY } from '#src/core/names/storage-keys.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { isSealed } from '#src/core/vault/vault.ts';
import { type LoginRecord, parseLogin } from './login-record.ts';

export const LOGIN_LOST = messageDescriptor({
  id: 'ostrel.loginLost',
  defaultMessage:
    'This browser has deleted your login, probably because the device was full. Sign in again with your saved key or your signer.',
});

interface LostLogin {
  readonly login: LoginRecord;
  /** Whether the user has been told. */
  readonly isReported: boolean;
}

export const lostLogins = (): LoginRecord[] => read().map(({ login }) => login);
export const hasLostLogin = (): boolean => read().length > 0;

/** Returns false when the storage refused. */
export function addLostLogins(logins: readonly LoginRecord[]): boolean {
  const others = read().filter(({ login }) => !logins.some(({ id }) => id === login.id));
  return write([...others, ...logins.map((login) => ({ login, isReported: false }))]);
}

export const forgetLostLogins = (isObsolete: (login: LoginRecord) => boolean): boolean =>
  write(read().filter(({ login }) => !isObsolete(login)));

/** The accounts whose loss hasn't been reported yet. The next call doesn't return them. */
export function takeUnreportedLosses(): Pubkey[] {
  const lost = read();
  const unreported = lost.filter(({ isReported }) => !isReported).map(({ login }) => login.pubkey);
  if (unreported.length > 0) write(lost.map(({ login }) => ({ login, isReported: true })));
  return [...new Set(unreported)];
}

function read(): LostLogin[] {
  try {
    const stored: unknown = JSON.parse(readLocal(LOCKED_LOGIN_KEY) ?? '[]');
    if (!Array.isArray(stored)) return [];
    return stored.map((item: { readonly isReported?: unknown }) => ({
      login: parseLogin(item),
      isReported: item.isReported === true,
    }));
  } catch {
    return [];
  }
}

function write(lost: readonly LostLogin[]): boolean {
  // The desktop shell seals the whole list, and its store may only be locked.
  if (isSealed(readLocal(LOCKED_LOGIN_KEY) ?? '')) return false;
  const stored = lost.map(({ isReported, login }) => ({ ...login, isReported }));
  return writeLocal(LOCKED_LOGIN_KEY, stored.length > 0 ? JSON.stringify(stored) : null);
}
