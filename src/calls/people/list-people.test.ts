import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { listPeople } from './list-people.ts';

const [ana, bo, me] = ['a', 'b', 'e'].map((digit) => digit.repeat(64)) as [Pubkey, Pubkey, Pubkey];
const invented = Array.from({ length: 500 }, (_, at) => `${at}`.padStart(64, '0') as Pubkey);

test('listPeople returns the user and the members first, and limits the number of strangers', () => {
  const listed = listPeople([...invented, bo, me, ana], { self: me, members: new Set([ana, bo, me]) });
  expect(listed).toEqual([me, ana, bo, ...invented.slice(0, 10)]);
  expect(listPeople(invented, { self: me })).toHaveLength(50);
});
