// Stores the list of logins as JSON. In browsers and the desktop shell it is in local storage, where it can be read
// synchronously, and only the secret keys are sealed. Phones may clear local storage when space is short, so there the
// list is in the phone's secure storage.
import { perfMark } from '#src/core/debug/performance-timeline.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import {
  FORMER_LOGIN_KEY,
  LOCKED_LOGIN_KEY,
  LOGIN_KEY,
  SECURE_STORAGE_PROBE_KEY,
} from '#src/core/names/storage-keys.ts';
import { hasSecureStorage, secureStorage } from '#src/core/native/secure-storage.ts';
import { isSealed, openSecret, sealSecret } from '#src/core/vault/vault.ts';

export const SIGNED_OUT = '[]';
const SECRET_FIELDS = ['nsec', 'clientNsec'] as const;

/** The phone can't read the logins at the moment. They still exist, so they must not be overwritten. */
class LoginStorageLockedError extends Error {
  override readonly name = 'LoginStorageLockedError';
}

/** Whether a user is probably signed in, so that the signed-in pages can start loading. */
export function hasStoredLogin(): boolean {
  if (isNativePlatform()) return true;
  try {
    const text = localStorage.getItem(LOGIN_KEY);
    return text !== null && text !== SIGNED_OUT;
  } catch {
    return true;
  }
}

export const loginStorage = {
  /** The list if it can be read synchronously; undefined if `getItem` has to be awaited. */
  peek(): string | null | undefined {
    if (hasSecureStorage()) return undefined;
    const text = readLocal(LOGIN_KEY);
    return text !== null && isSealed(text) ? undefined : text;
  },

  async getItem(): Promise<string | null> {
    perfMark('login.read start', LOGIN_KEY);
    const [text, source] = hasSecureStorage() ? await readPhone() : await readLocalList();
    perfMark('login.read done', source);
    return text;
  },

  /**
   * Rejects when the device can't store it. With `before`, the list is only written if it still equals that text,
   * because another tab may have changed it.
   */
  async setItem(text: string, before?: string): Promise<void> {
    if (hasSecureStorage()) {
      await secureStorage.set({ key: LOGIN_KEY, value: text });
      return;
    }
    const sealed = await sealLogins(text);
    if (before !== undefined && readLocal(LOGIN_KEY) !== before) return;
    if (!writeLocal(LOGIN_KEY, sealed)) throw new Error('Local storage refused the logins');
  },
};

type Reading = readonly [text: string | null, source: string];

/** Older desktop builds sealed the whole list. */
async function readLocalList(): Promise<Reading> {
  const text = readLocal(LOGIN_KEY);
  if (text === null) return [null, 'absent'];
  if (!isSealed(text)) return [text, 'localStorage'];
  try {
    return [await openSecret(text), 'safeStorage'];
  } catch {
    if (readLocal(LOCKED_LOGIN_KEY) === null) writeLocal(LOCKED_LOGIN_KEY, text);
    return [null, 'locked'];
  }
}

async function readPhone(): Promise<Reading> {
  let stored = await readSecure(LOGIN_KEY);
  if (stored === undefined) {
    // The phone doesn't distinguish "nothing stored" from "can't be read now", and a list that can't be read now must
    // not be replaced.
    if (!(await isSecureStorageWorking())) throw new LoginStorageLockedError('The secure storage does not answer');
    stored = await readSecure(LOGIN_KEY);
  }
  if (stored !== undefined) return [stored, 'secure storage'];
  const former = await readSecure(FORMER_LOGIN_KEY);
  if (former !== undefined) {
    await secureStorage.set({ key: LOGIN_KEY, value: former });
    await secureStorage.remove({ key: FORMER_LOGIN_KEY }).catch(() => {}); // It isn't read again.
    return [former, 'renamed in secure storage'];
  }
  const [local] = await readLocalList();
  if (local === null) return [null, 'absent'];
  const opened = await mapSecrets(local, openSecret);
  await secureStorage.set({ key: LOGIN_KEY, value: opened });
  writeLocal(LOGIN_KEY, null);
  return [opened, 'migrated from localStorage'];
}

const readSecure = (key: string): Promise<string | undefined> =>
  secureStorage.get({ key }).then(
    ({ value }) => value,
    () => undefined,
  );

async function isSecureStorageWorking(): Promise<boolean> {
  try {
    await secureStorage.set({ key: SECURE_STORAGE_PROBE_KEY, value: '1' });
    return (await readSecure(SECURE_STORAGE_PROBE_KEY)) === '1';
  } catch {
    return false;
  }
}

const sealLogins = (text: string): Promise<string> =>
  mapSecrets(text, async (secret) => (isSealed(secret) ? secret : sealSecret(secret)));

/** Replaces each secret key in the list. */
async function mapSecrets(text: string, map: (secret: string) => Promise<string>): Promise<string> {
  const logins: unknown = JSON.parse(text);
  if (!Array.isArray(logins)) return text;
  const mapped = logins.map(async (login: { readonly data?: Record<string, unknown> | null } | null) => {
    const data = { ...login?.data };
    for (const field of SECRET_FIELDS) {
      const secret = data[field];
      if (typeof secret === 'string') data[field] = await map(secret);
    }
    return login?.data ? { ...login, data } : login;
  });
  return JSON.stringify(await Promise.all(mapped));
}
