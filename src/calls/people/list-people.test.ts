import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { listPeople } from './list-people.ts';

const [ana, bo, me] = ['a', 'b', 'e'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const invented = Array.from({ length: 500 }, (_, at) => `${at}`.padStart(64, '0') as Pubkey);

test('listPeople returns the user and the members first, and 50 people at most', () => {
  const listed = listPeople([...invented, bo, me, ana], { self: me, members: new Set([ana, bo, me]) });
  expect(listed).toEqual([me, ana, bo, ...invented.slice(0, 47)]);
});
