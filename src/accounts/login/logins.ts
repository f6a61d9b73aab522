// The accounts signed in on this device. The first is the active one. Changing it reloads the page, so that nothing in
// memory is left of the former account.
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { parseLogin, type LoginRecord } from './login-record.ts';
import { loginStorage } from './login-storage.ts';

const NOT_KEPT = messageDescriptor({
  id: 'logins.notKept',
  defaultMessage:
    'This device did not keep your login. Check that the app may store data here and that there is free space, then try again.',
});

const NONE: readonly LoginRecord[] = [];

/** Undefined until it has been read. */
let logins: readonly LoginRecord[] | undefined;
const changed = new Listeners();

/** In browsers they are available immediately. On phones they load asynchronously, which `LoginProvider` awaits. */
export const getLogins = (): readonly LoginRecord[] => readLogins() ?? NONE;

export const areLoginsRead = (): boolean => readLogins() !== undefined;

export const subscribeLogins = (listener: () => void): Release => changed.subscribe(listener);

/** Loads the stored logins. Rejects with a `LoginStorageLockedError` while the phone can't read them. */
export async function loadLogins(): Promise<void> {
  adopt(await loginStorage.getItem());
  changed.notify();
}

/** The logins as stored now; another tab may have changed them since this page was opened. */
export const readStoredLogins = async (): Promise<readonly LoginRecord[]> =>
  parseLogins(await loginStorage.getItem()).logins;

/** Stores the list for the next page load; the current page doesn't change. Rejects with a message for the user. */
export async function storeLogins(next: readonly LoginRecord[]): Promise<void> {
  try {
    const { skipped } = parseLogins(await loginStorage.getItem());
    await loginStorage.setItem(writeList(next, skipped));
  } catch (cause) {
    throw new Error(translate(NOT_KEPT), { cause });
  }
}

/** Older builds stored secret keys in local storage unencrypted. */
export async function sealStoredLogins(): Promise<void> {
  const text = loginStorage.peek();
  if (!text) return;
  const { logins: usable, skipped } = parseLogins(text);
  await loginStorage.setItem(writeList(usable, skipped), text);
}

function readLogins(): readonly LoginRecord[] | undefined {
  if (!logins) {
    const text = loginStorage.peek();
    if (text !== undefined) adopt(text);
  }
  return logins;
}

function adopt(text: string | null): void {
  const parsed = parseLogins(text);
  for (const { login, error } of parsed.skipped) {
    console.warn('Skipped invalid login', (login as { id?: unknown } | null)?.id, error);
  }
  logins = parsed.logins;
  // Settings and stored values belong to the first usable account, not to a skipped one.
  setActivePubkey(logins[0]?.pubkey ?? null);
}

/** Logins that this build can't use may belong to a newer one, so they are kept at the end. */
const writeList = (usable: readonly LoginRecord[], skipped: ParsedLogins['skipped']): string =>
  JSON.stringify([...usable, ...skipped.map(({ login }) => login)]);

interface ParsedLogins {
  readonly logins: readonly LoginRecord[];
  readonly skipped: readonly { readonly login: unknown; readonly error: unknown }[];
}

function parseLogins(text: string | null): ParsedLogins {
  const parsed = { logins: [] as LoginRecord[], skipped: [] as { login: unknown; error: unknown }[] };
  for (const login of parseList(text)) {
    try {
      parsed.logins.push(parseLogin(login));
    } catch (error) {
      parsed.skipped.push({ login, error });
    }
  }
  return parsed;
}

function parseList(text: string | null): unknown[] {
  try {
    const list: unknown = JSON.parse(text ?? '[]');
    return Array.isArray(list) ? list : [];
  } catch {
    return [];
  }
}
