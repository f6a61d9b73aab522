import { IDBDatabase, IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { KvStore } from '../contracts/store.ts';
import { installPhoneShell } from '../native/scripted-phone-shell.ts';

const SECRET = 'nsec1 of alice, ключ 🔑';

/** The modules after a reload: nothing in memory, the same storage. */
async function reload() {
  vi.resetModules();
  const { sealSecret, openSecret } = await import('./vault.ts');
  const { secretKv } = await import('./secret-kv.ts');
  const { forgetVaultKey } = await import('./vault-key.ts');
  return { sealSecret, openSecret, secretKv, forgetVaultKey };
}

function memoryKv(): KvStore & { readonly values: Map<string, unknown> } {
  const values = new Map<string, unknown>();
  return {
    values,
    get: async (key) => values.get(key),
    set: async (key, value) => void values.set(key, value),
    delete: async (key) => void values.delete(key),
    list: async () => [...values].map(([key, value]) => ({ key, value })),
  };
}

beforeEach(() => vi.stubGlobal('indexedDB', new IDBFactory()));
afterEach(() => vi.unstubAllGlobals());

test('a sealed secret opens after a reload, and is unreadable once its key is deleted', async () => {
  const { sealSecret } = await reload();
  // Two tabs or two services that seal for the first time at once must end up with one key.
  const other = await reload();
  const sealed = await Promise.all([sealSecret(SECRET), sealSecret(SECRET), other.sealSecret(SECRET)]);
  expect(new Set(sealed).size).toBe(3);
  for (const text of sealed) expect(text + atob(JSON.parse(text).data)).not.toContain('nsec1');

  const { openSecret, forgetVaultKey, sealSecret: sealAgain } = await reload();
  expect(await Promise.all(sealed.map(openSecret))).toEqual([SECRET, SECRET, SECRET]);

  await forgetVaultKey();
  await expect(openSecret(sealed[0] ?? '')).rejects.toMatchObject({ code: 'unreadable' });
  await sealAgain('new');
  await expect(openSecret(sealed[0] ?? '')).rejects.toMatchObject({ code: 'unreadable' });
});

test('the vault key in the database cannot be exported', async () => {
  const { sealSecret } = await reload();
  await sealSecret(SECRET);
  const key = await new Promise<CryptoKey>((resolve, reject) => {
    const open = indexedDB.open('ostrel-vault');
    open.onerror = () => reject(new Error('no database'));
    open.onsuccess = () => {
      const request = open.result.transaction('keys').objectStore('keys').get('secrets');
      request.onsuccess = () => resolve(request.result);
    };
  });
  await expect(crypto.subtle.exportKey('raw', key)).rejects.toThrow('not extractable');
});

test('secretKv seals values, reads old plain ones, and omits sealed ones after the key is deleted', async () => {
  const { secretKv, forgetVaultKey } = await reload();
  const kv = memoryKv();
  kv.values.set('old', { root: 'aa' });
  const secrets = secretKv(kv);
  expect(await secrets.get('old')).toEqual({ root: 'aa' });
  await secrets.set('old', { root: 'topsecret', epoch: 2 });
  expect(JSON.stringify([...kv.values])).not.toContain('topsecret');
  expect(await secrets.get('old')).toEqual({ root: 'topsecret', epoch: 2 });

  // Written without awaiting: the last write wins, however long each value takes to seal.
  void secrets.set('key', 'x'.repeat(2_000_000));
  void secrets.set('key', 'short');
  expect(await secrets.get('key')).toBe('short');

  await forgetVaultKey();
  kv.values.set('plain', 1);
  expect(await secrets.get('old')).toBeUndefined();
  expect(await secrets.list({ prefix: '' })).toEqual([{ key: 'plain', value: 1 }]);
});

test('without a database sealSecret rejects, except on an insecure page, which cannot encrypt', async () => {
  vi.stubGlobal('indexedDB', undefined);
  const { sealSecret, openSecret } = await reload();
  await expect(sealSecret(SECRET)).rejects.toMatchObject({ code: 'unavailable' });
  vi.stubGlobal('isSecureContext', false);
  vi.stubGlobal('crypto', {});
  expect(await openSecret(await sealSecret(SECRET))).toBe(SECRET);
});

test('a temporary database error is reported as unavailable, and the secret opens later', async () => {
  const sealed = await (await reload()).sealSecret(SECRET);
  const { openSecret, secretKv } = await reload();
  const kv = memoryKv();
  kv.values.set('key', sealed);
  const transaction = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new DOMException('Connection to Indexed Database server lost', 'UnknownError');
  });
  await expect(openSecret(sealed)).rejects.toMatchObject({ code: 'unavailable' });
  await expect(secretKv(kv).get('key')).rejects.toMatchObject({ code: 'unavailable' });
  transaction.mockRestore();
  expect(await openSecret(sealed)).toBe(SECRET);
});

test('the desktop shell seals secrets, and opening one rejects while the shell’s store is locked', async () => {
  const shell = {
    encryptSecret: async (text: string) => btoa(encodeURIComponent(text)),
    decryptSecret: async (text: string): Promise<string> => decodeURIComponent(atob(text)),
  };
  vi.stubGlobal('sarvikDesktop', shell);
  const { sealSecret, openSecret, secretKv } = await reload();
  const sealed = await sealSecret(SECRET);
  expect(JSON.parse(sealed)).toEqual({ v: 1, enc: 'safeStorage', data: await shell.encryptSecret(SECRET) });
  expect(await openSecret(sealed)).toBe(SECRET);

  shell.decryptSecret = () => Promise.reject(new Error('locked'));
  const kv = memoryKv();
  kv.values.set('key', sealed);
  await expect(openSecret(sealed)).rejects.toMatchObject({ code: 'locked' });
  await expect(secretKv(kv).get('key')).rejects.toMatchObject({ code: 'locked' });
});

test('a phone keeps the vault key in secure storage, and does not replace it while it is locked', async () => {
  const kept = new Map<string, string>();
  let unlocked = true;
  const phone = installPhoneShell('android', {
    SecureStoragePlugin: {
      get({ key }: { key: string }) {
        const value = kept.get(key);
        if (!unlocked || value === undefined) throw new Error('no value');
        return { value };
      },
      set: ({ key, value }: { key: string; value: string }) => kept.set(key, value),
      remove: ({ key }: { key: string }) => kept.delete(key),
    },
  });
  try {
    const { sealSecret } = await reload();
    const [sealed] = await Promise.all([sealSecret(SECRET), sealSecret('second')]);
    const key = [...kept];
    expect(key).toHaveLength(1);

    unlocked = false;
    const { openSecret, sealSecret: sealAgain, forgetVaultKey } = await reload();
    await expect(openSecret(sealed)).rejects.toMatchObject({ code: 'locked' });
    await expect(sealAgain('third')).rejects.toMatchObject({ code: 'locked' });
    expect([...kept]).toEqual(key);

    unlocked = true;
    expect(await openSecret(sealed)).toBe(SECRET);
    await forgetVaultKey();
    expect(kept.size).toBe(0);
  } finally {
    phone.remove();
  }
});
