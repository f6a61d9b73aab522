import { expect, test } from 'vitest';
import { CommunityFixture, keyOf } from '../editions/community.fixture.ts';
import { EDITION } from '../kinds.ts';
import { controlStateWith } from '../rules/control-state.fixture.ts';
import type { ControlEdition } from '../types.ts';
import { lostBans } from './lost-bans.ts';

const community = new CommunityFixture(false);
const { communityId, ids, owner } = community;
const [ann, ben, cem] = ['a', 'b', 'c'].map(keyOf) as [ReturnType<typeof keyOf>, typeof owner, typeof owner];

const listAfter = (after: ControlEdition | null, ...banned: readonly string[]) =>
  community.write(owner, EDITION.banList, ids.banList, JSON.stringify(banned), { after });
const first = listAfter(null, ann);
const won = listAfter(first, ann, ben);
const lost = listAfter(first, ann, cem);
const restored = listAfter(won, ann, ben, cem);
const lifted = listAfter(restored, ann, ben);
const letOff = listAfter(lifted, ben);

const stateOf = (head: ControlEdition, ...banned: readonly (typeof owner)[]) =>
  controlStateWith({ ownerHex: owner, banned: new Set(banned), headEditions: new Map([[ids.banList, head]]) });

test.each([
  ['a ban in a list that lost is still meant', [first, won, lost], stateOf(won, ann, ben), [cem]],
  ['one that was written again is not lost', [first, won, lost, restored], stateOf(restored, ann, ben, cem), []],
  ['nor one that was lifted since', [first, won, lost, restored, lifted], stateOf(lifted, ann, ben), []],
  ['whom only an older list names was let off', [first, won], stateOf(won, ben), []],
  ['nor can that be told where lists in between have never come', [first, letOff], stateOf(letOff, ben), []],
])('%s', (_, editions, state, expected) => expect(lostBans(editions, state, communityId)).toEqual(expected));
