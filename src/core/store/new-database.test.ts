import 'fake-indexeddb/auto';
import { forceCloseDatabase, IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Pubkey } from '../contracts/ids.ts';
import { KV_DATABASE, VAULT_DATABASE } from '../names/databases.ts';
import { DRAFT_PREFIX, outboxKey, scrubPrefix } from '../names/kv-prefixes.ts';
import { ACTIVE_PUBKEY_KEY, LOGIN_KEY, OWED_WIPE_KEY } from '../names/storage-keys.ts';

const ANSWER = { relays: [], askedMs: 0, isStored: true };
const SEEN_IDS = { prefix: 'seen:', idChars: 1, chunkIds: 10, keepChunks: 2, flushMs: 0 };

/** A page that has just been loaded: new modules, the same storage. */
async function openPage() {
  vi.resetModules();
  const { getLocalDb } = await import('./local-db.ts');
  const { keepEntriesOnlyHere } = await import('./entries-only-here.ts');
  const { openSecret, sealSecret } = await import('../vault/vault.ts');
  const { restoreVaultKey } = await import('../vault/restore-vault-key.ts');
  const { isDatabaseNew } = await import('./new-database.ts');
  const openKv = async () => {
    await keepEntriesOnlyHere();
    return getLocalDb().kv;
  };
  const { ReadPositions } = await import('../relay/read-positions.ts');
  const { ChunkedIdLog } = await import('../relay/chunked-id-log.ts');
  const positions = new ReadPositions<number>({ nameOf: (scope) => `position:${scope}` });
  const seen = new ChunkedIdLog(() => getLocalDb().kv, SEEN_IDS);
  return {
    getLocalDb,
    keepEntriesOnlyHere,
    openKv,
    openSecret,
    sealSecret,
    restoreVaultKey,
    isDatabaseNew,
    positions,
    seen,
  };
}

class Databases extends IDBFactory {
  readonly connections: IDBDatabase[] = [];
  isFull = false;
  readonly refusedOnce = new Set<string>();

  override open(name: string, version?: number): IDBOpenDBRequest {
    if (this.refusedOnce.delete(name) || this.isFull)
      throw new DOMException('Encountered full disk', 'QuotaExceededError');
    const request = super.open(name, version);
    request.addEventListener('success', () => this.connections.push(request.result));
    return request;
  }
}
const ACCOUNT = 'a'.repeat(64) as Pubkey;
const undeleted = `${scrubPrefix(ACCOUNT)}message`;
const [sent, unsent, typed] = [`${DRAFT_PREFIX}sent`, outboxKey('unsent'), `${DRAFT_PREFIX}typed`];
let databases: Databases;
let local: Map<string, string>;
const newLogin = () =>
  new Map([
    [ACTIVE_PUBKEY_KEY, ACCOUNT],
    [LOGIN_KEY, JSON.stringify([{ pubkey: ACCOUNT }])],
  ]);
beforeEach(() => {
  globalThis.indexedDB = databases = new Databases();
  local = newLogin();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => local.get(key) ?? null,
    setItem: (key: string, text: string) => local.set(key, text),
  });
});

/** As browsers do it on a full disk: all connections are closed, and local storage stays. */
function deleteDatabases(isFull = false): void {
  const { connections } = databases;
  globalThis.indexedDB = databases = new Databases();
  databases.isFull = isFull;
  closeConnections(connections);
}

function closeConnections(connections = databases.connections): void {
  for (const connection of connections) forceCloseDatabase(connection as never); // It is typed as a class.
}

test('if the browser deletes the databases, an open page stores again what exists only there', async () => {
  await (await (await openPage()).openKv()).set(unsent, 'by an earlier page');
  const page = await openPage();
  const kv = await page.openKv();
  const sealed = await page.sealSecret('nsec1');
  for (const key of [sent, typed, undeleted, 'cursor']) await kv.set(key, 'hello');
  await kv.delete(sent);
  deleteDatabases();
  for (const name of [KV_DATABASE, VAULT_DATABASE]) databases.refusedOnce.add(name); // The disk is still full.
  // Also without any request by the page.
  await vi.waitFor(async () => expect((await indexedDB.databases()).length).toBe(2), 3_000);

  // Otherwise the page would be covered until everything has been fetched.
  expect(page.isDatabaseNew()).toBe(false);

  const next = await openPage();
  expect(await next.openSecret(sealed)).toBe('nsec1');
  expect(await (await next.openKv()).list({})).toEqual([
    { key: 'db:id', value: expect.anything() },
    { key: 'db:version', value: expect.anything() },
    { key: typed, value: 'hello' },
    { key: unsent, value: 'by an earlier page' },
    { key: undeleted, value: 'hello' },
  ]);
});

test.each([
  ['deletes the databases', deleteDatabases, undefined, [undefined, []]],
  ['only closes the connections', closeConnections, 1, [2, ['a', 'b']]],
])('if the browser %s, the next page continues to read relays where the database ends', async (...row) => {
  const [, interrupt, before, since] = row;
  const { openKv, positions, seen } = await openPage();
  await Promise.all([openKv(), seen.load()]);
  const readTo = (position: number) => positions.advance('relay', ANSWER, () => position);
  seen.add('a');
  seen.flush();
  await readTo(1);
  interrupt();
  await vi.waitFor(async () => expect(await positions.load('relay')).toBe(before));
  await readTo(2);
  seen.add('b');
  seen.flush();
  expect(await positions.load('relay')).toBe(2);

  const next = await openPage();
  expect([await next.positions.load('relay'), await next.seen.load()]).toEqual(since);
});

test('a page that can’t open the database at first stores how far it reads relays afterwards', async () => {
  databases.isFull = true;
  const { openKv, positions } = await openPage();
  await openKv();
  databases.isFull = false;
  await positions.advance('relay', ANSWER, () => 1);
  expect(await (await openPage()).positions.load('relay')).toBe(1);
});

test('if the databases were deleted before the login, the page stores how far it reads relays', async () => {
  local.clear();
  const { getLocalDb, openKv, positions } = await openPage();
  await getLocalDb().kv.set('cursor', 1);
  deleteDatabases();
  local.set(LOGIN_KEY, JSON.stringify([{ pubkey: ACCOUNT }]));
  (await import('../config/active-account.ts')).setActivePubkey(ACCOUNT);
  await openKv();
  await positions.advance('relay', ANSWER, () => 1);
  expect(await (await openPage()).positions.load('relay')).toBe(1);
});

test('a page that comes back late restores nothing that another tab has changed, but what it wrote itself', async () => {
  const late = await (await openPage()).openKv();
  for (const key of [sent, typed]) await late.set(key, 'old');
  deleteDatabases(true);
  await late.set(unsent, 'written on the full disk');
  const { openKv } = await openPage();
  databases.isFull = false;
  const opening = openKv();
  databases.isFull = true;
  const other = await opening;
  await Promise.all([other.set(typed, 'new'), other.delete(sent)]);
  await new Promise((resolve) => setTimeout(resolve, 50)); // By then the late page has been notified.
  databases.isFull = false;
  await vi.waitFor(async () => expect(await other.get(unsent)).toBeDefined(), 3_000);
  expect(await Promise.all([sent, typed].map((key) => other.get(key)))).toEqual([undefined, 'new']);
});

test('if the browser has only closed the connection, an entry that another tab has deleted stays deleted', async () => {
  vi.stubGlobal('BroadcastChannel', undefined); // A page that was frozen can miss notifications.
  onTestFinished(() => void vi.unstubAllGlobals());
  const frozen = await (await openPage()).openKv();
  await frozen.set(sent, 'hello');
  await (await (await openPage()).openKv()).delete(sent);
  closeConnections();
  expect(await frozen.get(sent)).toBeUndefined();
});

test('if the databases are deleted while a page still loads, it stores again what exists only there', async () => {
  const page = await openPage();
  const sealed = await page.sealSecret('nsec1');
  const { kv } = page.getLocalDb();
  for (const key of [sent, typed]) await kv.set(key, 'hello');
  const other = (await openPage()).getLocalDb().kv;
  await Promise.all([other.delete(sent), other.set(undeleted, 'hello')]);
  await new Promise((resolve) => setTimeout(resolve, 50)); // By then the page has been notified.
  deleteDatabases(true);
  await kv.set(unsent, 'written on the full disk');
  databases.isFull = false;
  await vi.waitFor(async () => {
    await other.set('cursor', 1); // Another tab creates the device database again.
    expect(await kv.get('cursor')).toBe(1);
  });
  await page.positions.advance('relay', ANSWER, () => 1);
  await page.openKv();
  await vi.waitFor(async () => expect(await (await openPage()).openSecret(sealed)).toBe('nsec1'));

  const next = await openPage();
  expect(await next.positions.load('relay')).toBeUndefined();
  const stored = await Promise.all([sent, typed, unsent].map((key) => next.getLocalDb().kv.get(key)));
  expect(stored).toEqual([undefined, 'hello', 'written on the full disk']);
});

test.each<[what: string, isTold: boolean, visit: () => Promise<boolean>]>([
  [
    'while the page loads',
    true,
    async () => {
      const page = await openPage();
      await page.getLocalDb().kv.get('');
      deleteDatabases();
      await new Promise((resolve) => setTimeout(resolve, 50)); // By then the page has been notified.
      return page.keepEntriesOnlyHere();
    },
  ],
  [
    'while no page is open, and another tab opens first',
    true,
    async () => {
      deleteDatabases();
      await (await openPage()).getLocalDb().kv.get('');
      return (await openPage()).keepEntriesOnlyHere();
    },
  ],
  [
    'while the page loads, but another tab has copies',
    false,
    async () => {
      const [other, page] = [await openPage(), await openPage()];
      await Promise.all([other.openKv(), page.getLocalDb().kv.get('')]);
      deleteDatabases();
      await vi.waitFor(async () => expect(await other.getLocalDb().kv.get(unsent)).toBeDefined());
      return page.keepEntriesOnlyHere();
    },
  ],
  [
    'before the last page, which has reported it',
    false,
    async () => {
      deleteDatabases();
      await (await openPage()).openKv();
      return (await openPage()).keepEntriesOnlyHere();
    },
  ],
  [
    'by a logout',
    false,
    async () => {
      deleteDatabases();
      local = newLogin();
      return (await openPage()).keepEntriesOnlyHere();
    },
  ],
  [
    'because the user has deleted the site’s data',
    false,
    async () => {
      const page = await openPage();
      await page.getLocalDb().kv.get('');
      local.clear();
      deleteDatabases();
      return page.keepEntriesOnlyHere();
    },
  ],
])('the user is told if what earlier pages have stored was deleted %s: %s', async (_, isTold, visit) => {
  const earlier = await openPage();
  await (await earlier.openKv()).set(unsent, 'by an earlier page');
  earlier.getLocalDb().close();
  expect(await visit()).toBe(isTold);
});

test('the key of the secrets is not restored while another tab is logging out', async () => {
  const page = await openPage();
  const sealed = await page.sealSecret('nsec1');
  deleteDatabases();
  local.set(OWED_WIPE_KEY, '1');
  await page.restoreVaultKey();
  await expect((await openPage()).openSecret(sealed)).rejects.toMatchObject({ code: 'unreadable' });
});

test.each([
  ['the user has deleted the site’s data', () => local.clear(), false],
  ['the user has logged out', () => local.set(LOGIN_KEY, '[]'), false],
  ['the user has logged out while the page still loads', () => local.set(LOGIN_KEY, '[]'), true],
])('nothing is restored if %s', async (_, leave, isLoading) => {
  const page = await openPage();
  const sealed = await page.sealSecret('nsec1');
  if (!isLoading) await page.openKv();
  await page.getLocalDb().kv.set(typed, 'hello');
  leave();
  deleteDatabases();
  await (await page.openKv()).get('');
  const next = await openPage();
  await expect(next.openSecret(sealed)).rejects.toMatchObject({ code: 'unreadable' });
  expect(await (await next.openKv()).get(typed)).toBeUndefined();
});
