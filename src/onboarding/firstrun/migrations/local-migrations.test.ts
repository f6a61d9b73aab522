import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { getLocalDb, wipeLocalDatabases } from '#src/core/store/local-db.ts';
import { markNewSchema, pendingMigrations, readSchemaVersion, runLocalMigrations } from './run-local-migrations.ts';

const { kv } = getLocalDb();
const seal = (kind: number) => ({ kind });
const stored = async () => Object.fromEntries((await kv.list({})).map(({ key, value }) => [key, value]));
const run = () => runLocalMigrations(kv, () => {});

beforeEach(async () => {
  vi.restoreAllMocks();
  for (const { key } of await kv.list({})) await kv.delete(key);
});

test('runLocalMigrations converts the data of older builds and keeps current data', async () => {
  const before = {
    't2gbpk:c1:s1': ['r1', 2, 'r2'],
    't2gbpk:broken': ['r3'],
    't2snap:c1:s1': ['r4'],
    't2snap:c1:s1:r5': 1,
    'plane-seen-wraps:0': 'ids',
    'folded:tavrine2-cursor:guestbook:c1': 5,
    'folded:tavrine2-cursor:chat:c1': 6,
    't2seal:c1:r6': seal(20_014),
    't2seal:c1:r7': seal(20_013),
    't2quar:c1:ch1': { r8: 1 },
  };
  for (const [key, value] of Object.entries(before)) await kv.set(key, value);
  await markNewSchema(kv);
  expect(await readSchemaVersion(kv)).toBeUndefined();
  expect(await run()).toBe(true);
  expect(await stored()).toEqual({
    'db:version': 9,
    't2gbaddr:c1:r1:s1': 1,
    't2gbaddr:c1:r2:s1': 1,
    't2snap:c1:s1:r4': 1,
    't2snap:c1:s1:r5': 1,
    'folded:tavrine2-cursor:chat:c1': 6,
    't2seal:c1:r6': seal(20_014),
  });
});

test('a failed migration step is repeated at the next start', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await kv.set('t2gbpk:c1:s1', ['r1']);
  await kv.set('plane-seen-wraps:0', 'ids');
  const broken = vi.spyOn(kv, 'delete').mockImplementation(async (key) => {
    if (key.startsWith('plane')) throw new Error('full');
  });
  expect(await run()).toBe(false);
  expect(await readSchemaVersion(kv)).toBe(4);
  broken.mockRestore();
  expect(await run()).toBe(true);
  expect(await stored()).not.toHaveProperty('plane-seen-wraps:0');
});

test('a database of a newer build is not migrated', async () => {
  await kv.set('db:version', 10);
  await kv.set('t2gbpk:c1:s1', ['r1']);
  await run();
  expect(await stored()).toEqual({ 'db:version': 10, 't2gbpk:c1:s1': ['r1'] });
});

test('a database that the browser has emptied has no pending migrations', async () => {
  await wipeLocalDatabases();
  const { kv: emptied } = getLocalDb();
  await emptied.set('plane-seen-wraps:0', 'ids');
  expect(await pendingMigrations(emptied, await readSchemaVersion(emptied))).toEqual([]);
});
