import { expect, test } from 'vitest';
import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { reactionImageOf } from './reaction-image.ts';

const tally: ReactionTally = { key: ':wave:', url: 'first', count: 3, pubkeys: ['a', 'b', 'c'], mine: false };
const own = { ...tally, urls: ['first', undefined, 'third'] };

test.each([
  ['where nothing is held back', own, undefined, 'first', 'a'],
  ['of the first whose media shows', own, ['a'], 'third', 'c'],
  ['of the tally while one reactor may be seen', tally, ['a'], 'first', 'b'],
  ['of the first who has it on a known host', own, ['first'], 'third', 'c'],
  ['of nobody when all are held back', own, ['a', 'b', 'c'], undefined, undefined],
])('a pill shows the picture %s', (_, reactions, held, url, source) =>
  expect(
    reactionImageOf(reactions, held && ((pubkey, address) => held.includes(pubkey) || held.includes(address))),
  ).toEqual({ url, source }),
);
