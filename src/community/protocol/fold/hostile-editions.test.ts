import fc from 'fast-check';
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import { type CommunityFixture, keyOf } from '../editions/community.fixture.ts';
import { buildControlEditionRumor } from '../editions/build-control-edition.ts';
import { openedOf } from '../editions/opened-of.ts';
import { clearControlEditionMemos, decodeControlEditions } from '../editions/opened-editions.ts';
import type { ControlEdition, ControlState } from '../types.ts';
import { foldControlState } from './fold-control-state.ts';
import { randomHistory } from './random-history.fixture.ts';

beforeEach(clearControlEditionMemos);

const MALLORY = keyOf('9');

/** Editions as someone without any role could write them, under the ids, hashes and grants of others. */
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
  });
  return fc.array(forged, { minLength: 1, maxLength: 12 }).map((list) =>
    decodeControlEditions(
      list.map(({ cited, content, entity, kind, previous, version }) => {
        const rumor = buildControlEditionRumor({
          vsk: kind ?? content.vsk,
          entityId: entity.entityId,
          content: content.content,
          version,
          prevHash: previous?.selfHash,
          authority: cited
            ? { entityId: cited.entityId, version: cited.version, editionHash: cited.selfHash }
            : undefined,
          binding: isRanked ? ids.binding : undefined,
          actorPubkey: MALLORY,
          createdAtSecs: 1_700_000_000,
        });
        return openedOf(rumor);
      }),
    ),
  );
}

/** All but what tells a device that editions are missing. */
const seen = (state: ControlState): string =>
  encodeFolded({ ...state, headEditions: undefined, incomplete: undefined });

test.each([
  ['ranked', true],
  ['legacy', false],
])('whoever has no role changes nothing in a %s community', (_, isRanked) => {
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
