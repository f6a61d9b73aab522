import { expect, test } from 'vitest';
import { distinctFirst } from './distinct-first.ts';

test('distinctFirst moves only the name without an id, before the same names with one', () => {
  const shown = [
    ['00a1', 'Alice#00a1'],
    ['00b2', 'Alina'],
    ['00c3', 'Alice 👑#00c3'],
    ['00d4', 'Alice'],
  ] as const;
  const sorted = distinctFirst(
    shown.map(([pubkey]) => ({ pubkey })),
    shown.map(([, name]) => name),
  );
  expect(sorted.map(([, name]) => name)).toEqual(['Alice', 'Alina', 'Alice#00a1', 'Alice 👑#00c3']);
});
