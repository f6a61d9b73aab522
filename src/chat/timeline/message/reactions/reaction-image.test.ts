import { expect, test } from 'vitest';
import type { ReactionTally } from '#src/chat/timeline/fold/types.ts';
import { reactionImageOf } from './reaction-image.ts';

const tally: ReactionTally = { key: ':wave:', url: 'first', count: 3, pubkeys: ['a', 'b', 'c'], mine: false };
const own = { ...tally, urls: ['first', undefined, 'third'] };

test.each([
  ['of the first user if nothing is held back', own, undefined, 'first', 'a'],
  ['of the first user whose media is not held back', own, ['a'], 'third', 'c'],
  ['of the tally if the media of any user is not held back', tally, ['a'], 'first', 'b'],
  ['of the first user who has it on a known host', own, ['first'], 'third', 'c'],
  ['of no user if all are held back', own, ['a', 'b', 'c'], undefined, undefined],
])('reactionImageOf returns the image %s', (_, reactions, held, url, source) =>
  expect(
    reactionImageOf(reactions, held && ((pubkey, address) => held.includes(pubkey) || held.includes(address))),
  ).toEqual({ url, source }),
);
