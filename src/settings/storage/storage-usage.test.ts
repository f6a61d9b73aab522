import { expect, test } from 'vitest';
import { formatStorageBytes, storageDataRows } from './storage-usage.ts';

test('storageDataRows groups stored data by its purpose, and leaves unknown sizes undefined', () => {
  const rows = storageDataRows(
    {
      tenants: [
        { id: 't2:aa', rumors: 3, bytes: 30 },
        { id: 't2park', rumors: 2 },
        { id: 'dm17:bb', rumors: 4, bytes: 40 },
        { id: 'main', rumors: 1, bytes: 10 },
        { id: 'svc', rumors: 0, bytes: 0 },
      ],
      kv: { entries: 2, bytes: 70, groups: [{ group: 't2seal', entries: 2, bytes: 70 }] },
    },
    50,
  );
  expect(rows).toEqual([
    { id: 'dms', count: 4, bytes: 40 },
    // One of its stores doesn't report its size.
    { id: 'communities', count: 5, bytes: undefined },
    { id: 'servers', count: 0, bytes: 0 },
    { id: 'profiles', count: 1, bytes: 10 },
    {
      id: 'settings',
      bytes: 120,
      parts: [
        { id: 't2seal', entries: 2, bytes: 70 },
        { id: 'localStorage', bytes: 50 },
      ],
    },
  ]);
});

test.each([
  [-3, '0 bytes'],
  [999, '999 bytes'],
  [1_500, '1.5 kB'],
  [12_400_000, '12 MB'],
  [3e15, '3,000 TB'],
])('formatStorageBytes formats %d bytes', (bytes, text) =>
  expect(formatStorageBytes((value, options) => value.toLocaleString('en', options), bytes)).toBe(text),
);
