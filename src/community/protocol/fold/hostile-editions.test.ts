import fc from 'fast-check';
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { CommunityFixture, idOf, keyOf } from '../editions/community.fixture.ts';
import { buildControlEditionRumor } from '../editions/build-control-edition.ts';
import { openedOf } from '../editions/opened-of.ts';
import { clearControlEditionMemos, decodeControlEditions } from '../editions/opened-editions.ts';
import { EDITION } from '../kinds.ts';
import { serializeEveryone } from '../roster/role-content.ts';
import type { ControlEdition, ControlState } from '../types.ts';
import { foldControlState } from './fold-control-state.ts';
import { grantOf, randomDeed, randomHistory, roleOf } from './random-history.fixture.ts';

beforeEach(clearControlEditionMemos);

const MALLORY = keyOf('9');

/** Editions that a person without any role could write, using the ids, hashes and grants of others. */
function hostileEditions({ editions, ids, isRanked }: CommunityFixture): fc.Arbitrary<ControlEdition[]> {
  const some = fc.constantFrom(...editions);
  const versions = fc.oneof(fc.bigInt(0n, 12n), fc.constantFrom(2n ** 53n, 2n ** 64n, 10n ** 300n));
  const strangeKind = fc.constantFrom('', '5', 'constructor', '__proto__');
  const forged = fc.record({
    content: some,
    entity: some,
    kind: fc.oneof({ weight: 4, arbitrary: fc.constant(undefined) }, strangeKind),
    previous: fc.option(some),
    cited: fc.option(some),
    version: versions,
    isCopy: fc.boolean(),
    // Of two first versions, the one with the smaller id wins, and the date changes the id.
    createdAtSecs: fc.nat(50),
  });
  return fc.array(forged, { minLength: 1, maxLength: 12 }).map((list) =>
    decodeControlEditions(
      list.map(({ cited, content, createdAtSecs, entity, isCopy, kind, previous, version }) => {
        const rumor = buildControlEditionRumor({
          vsk: kind ?? content.vsk,
          entityId: (isCopy ? content : entity).entityId,
          content: content.content,
          version: isCopy ? content.version : version,
          prevHash: isCopy ? content.prevHash : previous?.selfHash,
          authority: cited
            ? { entityId: cited.entityId, version: cited.version, editionHash: cited.selfHash }
            : undefined,
          binding: isRanked ? ids.binding : undefined,
          actorPubkey: MALLORY,
          createdAtSecs,
        });
        return openedOf(rumor);
      }),
    ),
  );
}

/** Everything except the fields that track missing editions. */
const seen = (state: ControlState): string =>
  encodeFolded({ ...state, headEditions: undefined, incomplete: undefined });

const KINDS_OF_COMMUNITY = [
  ['ranked', true],
  ['legacy', false],
] as const;

test.each(KINDS_OF_COMMUNITY)('editions by a user without a role change nothing in a %s community', (_, isRanked) => {
  const attacks = randomHistory(isRanked).chain((community) =>
    fc.record({ community: fc.constant(community), hostile: hostileEditions(community) }),
  );
  fc.assert(
    fc.property(attacks, ({ community, hostile }) => {
      const { communityId, editions, owner } = community;
      const before = foldControlState(editions, communityId, owner, nowMs());
      const after = foldControlState([...hostile, ...editions], communityId, owner, nowMs());
      expect(seen(after)).toBe(seen(before));
    }),
    { numRuns: 150 },
  );
});

const [chief, deputy, guard, friend] = ['1', '2', '3', '4'].map(keyOf);

/** A chief above a deputy above a guard, all with every permission, and a friend without a role. */
function foundTown(isRanked: boolean): CommunityFixture {
  const town = new CommunityFixture(isRanked);
  const { ids, owner } = town;
  if (isRanked) town.write(owner, EDITION.role, ids.everyone, serializeEveryone(0n));
  for (const [index, member] of [chief, deputy, guard].entries()) {
    const roleId = idOf('abc'.charAt(index));
    town.write(owner, ...roleOf(roleId, index + 1, isRanked));
    town.write(owner, ...grantOf(town, member!, [roleId]));
  }
  return town;
}

/** The first `count` roles, and the bans and grants of the owner and of the members who hold them. */
function standing({ banned, roster }: ControlState, count: number) {
  const above = [keyOf('0'), chief, deputy, guard].slice(0, count + 1);
  const roles = ['a', 'b', 'c'].slice(0, count).map(idOf);
  return {
    banned: above.map((member) => banned.has(member!)),
    roles: roles.map((id) => roster.roles.find(({ roleId }) => roleId === id)).map((role) => [role?.name, role?.rank]),
    held: above.map((member) => roster.grants.find((grant) => grant.member === member)?.roleIds),
  };
}

test.each(KINDS_OF_COMMUNITY)(
  'a guard’s editions change nothing about higher-ranked members in a %s community',
  (_, isRanked) => {
    fc.assert(
      fc.property(fc.array(randomDeed(isRanked), { minLength: 1, maxLength: 10 }), (deeds) => {
        const town = foundTown(isRanked);
        const { communityId, editions, owner } = town;
        const before = standing(foldControlState(editions, communityId, owner, nowMs()), 2);
        for (const deed of deeds) town.write(guard!, ...deed(town).edition);
        expect(standing(foldControlState(editions, communityId, owner, nowMs()), 2)).toEqual(before);
      }),
      { numRuns: 150 },
    );
  },
);

test.each([
  ['banned', 'ranked', true],
  ['banned', 'legacy', false],
  ['demoted', 'ranked', true],
  ['demoted', 'legacy', false],
])('editions by a %s chief and a user without a role change nothing in a %s community', (fate, _, isRanked) => {
  const deeds = fc.array(fc.tuple(randomDeed(isRanked), fc.constantFrom(chief, friend)), { maxLength: 10 });
  fc.assert(
    fc.property(deeds, (attacks) => {
      const town = foundTown(isRanked);
      const { communityId, editions, ids, owner } = town;
      if (fate === 'banned') town.write(owner, EDITION.banList, ids.banList, JSON.stringify([chief]));
      else town.write(owner, ...grantOf(town, chief!, []));
      const stateNow = () => foldControlState(editions, communityId, owner, nowMs());
      const before = stateNow();
      for (const [deed, author] of attacks) town.write(author!, ...deed(town).edition);
      const after = stateNow();
      expect([after.banned, standing(after, 3)]).toEqual([before.banned, standing(before, 3)]);
      expect(new Set(after.roster.grants)).toEqual(new Set(before.roster.grants));
    }),
    { numRuns: 150 },
  );
});
