import { expect, test } from 'vitest';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { sharedSessionId } from './shared-session.ts';

test('all members of a private conversation get the same shared session id', () => {
  const people = ['a', 'b', 'c'] as Pubkey[];
  const ids = people.map((self) => {
    const conversation = people.filter((other) => other !== self).join();
    return sharedSessionId({ kind: 'dm', conversation }, { type: 'youtube' }, self);
  });
  expect(new Set(ids)).toEqual(new Set(['dm|a,b,c|youtube']));
});
