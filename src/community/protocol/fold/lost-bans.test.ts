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
  ['returns a ban from a rival list that lost', [first, won, lost], stateOf(won, ann, ben), [cem]],
  ['ignores a ban that was written again', [first, won, lost, restored], stateOf(restored, ann, ben, cem), []],
  ['ignores a ban that was lifted since', [first, won, lost, restored, lifted], stateOf(lifted, ann, ben), []],
  ['ignores a member named only in an older list', [first, won], stateOf(won, ben), []],
  ['ignores a member of an older list if the lists in between are missing', [first, letOff], stateOf(letOff, ben), []],
])('lostBans %s', (_, editions, state, expected) => expect(lostBans(editions, state, communityId)).toEqual(expected));
