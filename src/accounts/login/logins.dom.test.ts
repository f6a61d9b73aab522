import { bytesToHex } from '@noble/hashes/utils.js';
import { IDBFactory } from 'fake-indexeddb';
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { installPhoneShell } from '#src/core/native/scripted-phone-shell.ts';

const LIST = 'ostrel:login';
const alice = generateSecretKey();
const bob = generateSecretKey();
const pubkeyOf = (key: Uint8Array) => getPublicKey(key) as Pubkey;
/** As stored by older builds. */
const plainLogin = (id: string, key: Uint8Array) => ({
  id,
  type: 'nsec',
  pubkey: pubkeyOf(key),
  data: { nsec: nsecEncode(key) },
});

const assign = vi.spyOn(window.location, 'assign').mockImplementation(() => {});
const releases: (() => void)[] = [];

/** The modules after a reload: nothing in memory, the same storage. */
async function reload() {
  vi.resetModules();
  const logins = await import('./logins.ts');
  const { getCurrentUser } = await import('./current-user.ts');
  const { watchLogins } = await import('./watch-logins.ts');
  const { addLogin, switchToLogin, removeLoginAndSwitch } = await import('./switch-account.ts');
  const { createNsecLogin, newLogin } = await import('./login-record.ts');
  const { getActivePubkey } = await import('#src/core/config/active-account.ts');
  const { takeUnreportedLosses } = await import('./lost-logins.ts');
  return {
    ...logins,
    getCurrentUser,
    watchLogins: () => void releases.push(watchLogins()),
    addLogin,
    switchToLogin,
    removeLoginAndSwitch,
    createNsecLogin,
    newLogin,
    getActivePubkey,
    takeUnreportedLosses,
  };
}

beforeEach(() => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('fetch', () => Promise.reject(new Error('offline')));
  localStorage.clear();
  assign.mockClear();
});
afterEach(() => {
  for (const release of releases.splice(0)) release();
  vi.unstubAllGlobals();
});

/** All of local storage and all values in all databases, with bytes as hex. */
async function everythingStored(): Promise<string> {
  const asText = (value: unknown) =>
    JSON.stringify(value, (_, part: unknown) => (part instanceof Uint8Array ? bytesToHex(part) : part));
  const found = [asText(Object.entries(localStorage)), asText(Object.entries(sessionStorage))];
  for (const { name = '' } of await indexedDB.databases()) {
    const database = await done(indexedDB.open(name));
    for (const store of database.objectStoreNames) {
      const objects = database.transaction(store).objectStore(store);
      found.push(asText([await done(objects.getAllKeys()), await done(objects.getAll())]));
    }
    database.close();
  }
  return found.join('\n');
}

const done = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error ?? new Error('failed'));
  });

test('no secret key is stored, logged or thrown in plain text', async () => {
  const said: unknown[] = [];
  for (const method of ['log', 'info', 'warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation((...words) => void said.push(...words));
  }
  localStorage.setItem('debugSync', '1');
  const communityKey = bytesToHex(generateSecretKey());
  const clientKey = generateSecretKey();
  const damaged = `${nsecEncode(bob).slice(0, -1)}${nsecEncode(bob).endsWith('q') ? 'p' : 'q'}`;
  const older = { id: 'older', type: 'nsec', pubkey: pubkeyOf(bob), data: { nsec: damaged } };
  localStorage.setItem(LIST, JSON.stringify([older, plainLogin('a', alice)]));

  const program = await reload();
  program.watchLogins();
  const { user } = program.getCurrentUser();
  await vi.waitFor(() => expect(localStorage.getItem(LIST)).not.toContain(nsecEncode(alice)));
  const ciphertext = await user?.signer.nip44?.encrypt(user.pubkey, communityKey);
  const data = { bunkerPubkey: pubkeyOf(bob), clientNsec: nsecEncode(clientKey), relays: [] };
  await program.addLogin(program.newLogin({ type: 'bunker', pubkey: pubkeyOf(bob), data }));
  expect(() => program.createNsecLogin(damaged)).toThrow('This is not a secret key');

  const again = await reload();
  const [, opened] = again.getCurrentUser().users;
  expect(await opened?.signer.nip44?.decrypt(opened.pubkey, ciphertext ?? '')).toBe(communityKey);
  await vi.waitFor(async () => expect(await everythingStored()).toContain('decrypt:'));

  const stored = `${await everythingStored()}\n${said.map(String).join('\n')}`;
  expect(stored).toContain(pubkeyOf(alice));
  for (const key of [alice, clientKey]) {
    expect(stored).not.toContain(nsecEncode(key));
    expect(stored).not.toContain(bytesToHex(key));
  }
  expect(stored).not.toContain(communityKey);
  expect(said.map(String).join('\n')).not.toContain(damaged.slice(5, 40));
});

test('getCurrentUser returns the first usable login synchronously, and unknown logins stay stored', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const strange = { id: 'x', type: 'telepathy', pubkey: pubkeyOf(bob), data: {} };
  localStorage.setItem(LIST, JSON.stringify([strange, plainLogin('a', alice)]));
  localStorage.setItem('ostrel:active-pubkey', pubkeyOf(bob));
  const program = await reload();
  expect(program.getCurrentUser().user?.pubkey).toBe(pubkeyOf(alice));
  expect(program.getActivePubkey()).toBe(pubkeyOf(alice));
  expect(program.getCurrentUser().user).toBe(program.getCurrentUser().users[0]);

  // A newer build may know the login that this one skips.
  await program.addLogin(program.createNsecLogin(nsecEncode(bob)));
  expect(localStorage.getItem(LIST)).toContain('telepathy');
});

test('logins whose vault key is lost are signed out and named once, and return with that key', async () => {
  const program = await reload();
  const carol = pubkeyOf(generateSecretKey());
  await program.addLogin(program.newLogin({ type: 'extension', pubkey: carol, data: null }));
  for (const key of [bob, alice]) await program.addLogin(program.createNsecLogin(nsecEncode(key)));
  await vi.waitFor(() => expect(localStorage.getItem('ostrel:active-pubkey')).toBe(pubkeyOf(alice)));
  const { indexedDB: withKey } = globalThis;
  vi.stubGlobal('indexedDB', new IDBFactory());
  assign.mockClear();

  const pubkeys = async () => (await program.readStoredLogins()).map(({ pubkey }) => pubkey);
  const again = await reload();
  again.watchLogins();
  await vi.waitFor(() => expect(assign).toHaveBeenCalledWith('/'));
  expect(await pubkeys()).toEqual([carol]);
  expect(localStorage.getItem('ostrel:active-pubkey')).toBe(carol);
  expect(again.takeUnreportedLosses()).toEqual([pubkeyOf(alice), pubkeyOf(bob)]);
  expect(again.takeUnreportedLosses()).toEqual([]);

  vi.stubGlobal('indexedDB', undefined); // The browser can't open its storage.
  (await reload()).watchLogins();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(await pubkeys()).toEqual([carol]);

  vi.stubGlobal('indexedDB', withKey);
  (await reload()).watchLogins();
  await vi.waitFor(async () => expect(await pubkeys()).toEqual([carol, pubkeyOf(alice), pubkeyOf(bob)]));
  expect(localStorage.getItem('ostrel:login-locked')).toBeNull();
});

test('a login whose vault key is lost stays if local storage can’t record the loss', async () => {
  localStorage.setItem(LIST, '[]');
  const program = await reload();
  await program.addLogin(program.createNsecLogin(nsecEncode(alice)));
  const before = localStorage.getItem(LIST);
  vi.stubGlobal('indexedDB', new IDBFactory());
  const { localStorage: storage } = globalThis;
  const refuse = vi.fn<() => void>(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  const setItem = (key: string, value: string) =>
    key === 'ostrel:login-locked' ? refuse() : storage.setItem(key, value);
  vi.stubGlobal('localStorage', { getItem: (key: string) => storage.getItem(key), setItem });
  (await reload()).watchLogins();
  await vi.waitFor(() => expect(refuse).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(localStorage.getItem(LIST)).toBe(before);
});

test('a login that is added or switched to moves to the front of the list, and the page reloads', async () => {
  const program = await reload();
  await program.addLogin(program.createNsecLogin(nsecEncode(alice)));
  expect(assign).not.toHaveBeenCalled();
  const [first] = program.getLogins();
  const second = program.createNsecLogin(nsecEncode(bob));
  const stored = async () => (await program.readStoredLogins()).map(({ id }) => id);

  const { localStorage: storage } = globalThis;
  const refuse = () => {
    throw new DOMException('full', 'QuotaExceededError');
  };
  vi.stubGlobal('localStorage', { getItem: (key: string) => storage.getItem(key), setItem: refuse });
  await expect(program.addLogin(second)).rejects.toThrow('did not keep your login');
  expect(assign).not.toHaveBeenCalled();
  vi.stubGlobal('localStorage', storage);

  await program.addLogin(program.createNsecLogin(nsecEncode(bob)));
  await program.addLogin(second);
  expect(await stored()).toEqual([second.id, first?.id]);
  expect(localStorage.getItem('ostrel:active-pubkey')).toBe(pubkeyOf(bob));
  await program.switchToLogin(first?.id ?? '');
  expect(await stored()).toEqual([first?.id, second.id]);
  await program.removeLoginAndSwitch(second.id);
  expect(await stored()).toEqual([first?.id]);
  expect(assign).toHaveBeenCalledTimes(4);
  await program.removeLoginAndSwitch(first?.id ?? '');
  expect(await stored()).toEqual([first?.id]);
});

test('a tab whose account was left in another tab stops signing and reloads', async () => {
  localStorage.setItem(LIST, JSON.stringify([plainLogin('a', alice)]));
  const program = await reload();
  program.watchLogins();
  const { user } = program.getCurrentUser();
  const sign = () => user?.signer.signEvent({ kind: 1, content: '', tags: [], created_at: 1 });
  const otherTabStores = (key: string, newValue: string) => {
    localStorage.setItem(key, newValue);
    window.dispatchEvent(new StorageEvent('storage', { key, newValue }));
  };
  const exitOf = (fromPubkey: string) => JSON.stringify({ id: '1', fromPubkey, toPubkey: null });
  otherTabStores('ostrel:account-exit-epoch:v1', exitOf(pubkeyOf(bob)));
  expect(await sign()).toMatchObject({ pubkey: pubkeyOf(alice) });
  otherTabStores('ostrel:account-exit-epoch:v1', exitOf(pubkeyOf(alice)));
  await expect(sign()).rejects.toThrow('left in another tab');
  expect(assign).not.toHaveBeenCalled();
  otherTabStores('ostrel:active-pubkey', pubkeyOf(bob));
  expect(assign).toHaveBeenCalledExactlyOnceWith('/');
});

test('the desktop app opens a login list sealed by an older build, and keeps one it cannot open', async () => {
  let isLocked = false;
  const shell = {
    isDesktop: true,
    encryptSecret: async (text: string) => btoa(text),
    decryptSecret: async (text: string) => (isLocked ? Promise.reject(new Error('locked')) : atob(text)),
  };
  vi.stubGlobal('sarvikDesktop', shell);
  const envelope = JSON.stringify({ v: 1, enc: 'safeStorage', data: btoa(JSON.stringify([plainLogin('a', alice)])) });
  localStorage.setItem(LIST, envelope);
  const program = await reload();
  expect(program.areLoginsRead()).toBe(false);
  await program.loadLogins();
  expect(program.getCurrentUser().user?.pubkey).toBe(pubkeyOf(alice));

  isLocked = true;
  const locked = await reload();
  await locked.loadLogins();
  expect(locked.getLogins()).toEqual([]);
  expect(localStorage.getItem('ostrel:login-locked')).toBe(envelope);
});

test('a phone moves logins to its secure storage, and never overwrites logins it cannot read', async () => {
  const kept = new Map([['sarvik:login', JSON.stringify([plainLogin('a', alice)])]]);
  let isLocked = false;
  const requireUnlocked = () => {
    if (isLocked) throw new Error('locked');
  };
  const phone = installPhoneShell('android', {
    SecureStoragePlugin: {
      get({ key }: { key: string }) {
        requireUnlocked();
        const value = kept.get(key);
        if (value === undefined) throw new Error('no value');
        return { value };
      },
      set({ key, value }: { key: string; value: string }) {
        requireUnlocked();
        kept.set(key, value);
      },
      remove: ({ key }: { key: string }) => kept.delete(key),
    },
  });
  releases.push(phone.remove);
  const program = await reload();
  await program.loadLogins();
  expect(program.getCurrentUser().user?.pubkey).toBe(pubkeyOf(alice));
  expect([kept.has('sarvik:login'), kept.get(LIST)]).toEqual([false, expect.stringContaining(pubkeyOf(alice))]);

  isLocked = true;
  const locked = await reload();
  await expect(locked.loadLogins()).rejects.toThrow('does not answer');
  expect(locked.areLoginsRead()).toBe(false);
  await expect(locked.storeLogins([])).rejects.toThrow('did not keep your login');
  isLocked = false;
  await locked.loadLogins();
  expect(locked.getLogins()).toHaveLength(1);
});
