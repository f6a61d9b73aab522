import 'fake-indexeddb/auto';
import { expect, test, vi } from 'vitest';
import { getLocalDb } from './local-db.ts';
import { printStorageCensus } from './storage-census.ts';

test('printStorageCensus lists all tenants by size, with their events counted by kind', async () => {
  const table = vi.spyOn(console, 'table').mockReturnValue();
  const store = getLocalDb().tenant('t2:c');
  const kinds = [9, 9, 7, 30_000];
  await Promise.all(
    kinds.map((kind, n) => store.event({ id: `${n}`, pubkey: 'ana', created_at: n, kind, tags: [], content: '' })),
  );
  const census = await printStorageCensus();
  expect(census.map(({ tenant, total }) => `${tenant} ${total}`)).toEqual(['t2:c 4', 'main 0', 't2park 0', 'svc 0']);
  expect(table.mock.calls[0]?.[0]).toContainEqual({
    tenant: 't2:c',
    rows: 4,
    breakdown: '2×9 (chat message), 1×7 (reaction)',
  });
});
