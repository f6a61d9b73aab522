import 'fake-indexeddb/auto';
import { forceCloseDatabase, IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

/** A page that has just been loaded: new modules, the same storage. */
async function openPage() {
  vi.resetModules();
  const { getLocalDb } = await import('./local-db.ts');
  const { KvPrefixMap } = await import('./kv-prefix-map.ts');
  const { startStore } = await import('./start-store.ts');
  const { openSecret, sealSecret } = await import('../vault/vault.ts');
  const { forgetVaultKey, keepVaultKey } = await import('../vault/vault-key.ts');
  for (const release of [startStore(), keepVaultKey()]) onTestFinished(release);
  const unsent = new KvPrefixMap<string>({ prefix: 'unsent:', isOnlyHere: true });
  const cursors = new KvPrefixMap<string>({ prefix: 'cursor:' });
  return { kv: getLocalDb().kv, unsent, cursors, openSecret, sealSecret, forgetVaultKey };
}

class Databases extends IDBFactory {
  readonly connections: IDBDatabase[] = [];

  override open(name: string, version?: number): IDBOpenDBRequest {
    const request = super.open(name, version);
    request.addEventListener('success', () => this.connections.push(request.result));
    return request;
  }
}
let databases: Databases;
beforeEach(() => {
  globalThis.indexedDB = databases = new Databases();
  // A full disk leaves local storage alone.
  vi.stubGlobal('localStorage', { getItem: () => 'a' });
});

/** As browsers do it on a full disk: all connections are closed. */
function deleteDatabases(): void {
  const { connections } = databases;
  globalThis.indexedDB = databases = new Databases();
  for (const connection of connections) forceCloseDatabase(connection as never); // It is typed as a class.
}

test('if the browser deletes the databases, an open page stores again what exists only there', async () => {
  const page = await openPage();
  const sealed = await page.sealSecret('nsec1');
  page.unsent.set('a', 'hello');
  page.cursors.set('a', 'all read');
  await page.kv.get('');
  deleteDatabases();
  // Also without any request by the page.
  await vi.waitFor(async () => expect((await indexedDB.databases()).length).toBe(2));

  const next = await openPage();
  expect(await next.openSecret(sealed)).toBe('nsec1');
  expect(await next.kv.list({})).toEqual([
    { key: 'db:version', value: expect.anything() },
    { key: 'unsent:a', value: 'hello' },
  ]);
});

test('a key that was deleted by a logout is not stored again', async () => {
  const page = await openPage();
  const sealed = await page.sealSecret('nsec1');
  await page.forgetVaultKey();
  deleteDatabases();
  await page.kv.get('');
  await expect((await openPage()).openSecret(sealed)).rejects.toMatchObject({ code: 'unreadable' });
});
