import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import type { ControlEdition } from '#src/community/protocol/types.ts';
import { classifyEditionValidity } from './classify-edition-validity.ts';

const bytes = (value: number) => new Uint8Array(32).fill(value);
const edition = (id: number, version: bigint, hash: number, prevHash?: number) =>
  ({
    entityId: bytes(9),
    rumorId: bytes(id),
    version,
    selfHash: bytes(hash),
    ...(prevHash && { prevHash: bytes(prevHash) }),
  }) as ControlEdition;

test('an entry counts as applied, replaced or refused, by the chain behind what the community stands by', () => {
  const [first, second, third, rival] = [
    edition(1, 1n, 11),
    edition(2, 2n, 12, 11),
    edition(3, 3n, 13, 12),
    edition(4, 3n, 14, 12),
  ] as const;
  const all = [first, second, third, rival];
  const headEditions = new Map([[bytesToHex(bytes(9)), third]]) as never;
  const validityOf = (editions: readonly ControlEdition[]) => [
    ...classifyEditionValidity(editions, { headEditions }).values(),
  ];
  expect(validityOf(all)).toEqual(['superseded', 'superseded', 'current', 'dropped']);
  // The chain ends where this device lacks a link.
  expect(validityOf([first, third])).toEqual(['dropped', 'current']);
  expect(new Set(classifyEditionValidity(all, undefined).values())).toEqual(new Set(['unknown']));
});
