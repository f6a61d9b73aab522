import fc from 'fast-check';
import { beforeEach, expect, test } from 'vitest';
import { nowMs } from '#src/core/clock.ts';
import { encodeFolded } from '#src/core/store/folded-json.ts';
import type { CommunityFixture } from '../editions/community.fixture.ts';
import { clearControlEditionMemos } from '../editions/opened-editions.ts';
import { controlSnapshotHints } from '../editions/snapshot-hints.ts';
import type { ControlEdition, ControlSnapshotHints, ControlState, EditionFloor } from '../types.ts';
import { foldControlState } from './fold-control-state.ts';
import { randomHistory } from './random-history.fixture.ts';

beforeEach(clearControlEditionMemos);

/** Everything that members can see of a community. */
const seen = (state: ControlState): string =>
  encodeFolded({ ...state, heads: undefined, headEditions: undefined, incomplete: undefined });

/** Folds after each batch and remembers the previous folds, like a device that keeps reading. */
function foldAsTheyArrive(
  { communityId, owner }: CommunityFixture,
  batches: readonly ControlEdition[][],
): ControlState {
  const floors = new Map<string, EditionFloor>();
  let hints: ControlSnapshotHints | undefined;
  let state = foldControlState([], communityId, owner, nowMs());
  const arrived: ControlEdition[] = [];
  for (const batch of batches) {
    arrived.push(...batch);
    state = foldControlState(arrived, communityId, owner, nowMs(), floors, undefined, hints);
    for (const [entity, head] of state.heads) {
      const floor = floors.get(entity);
      if (!floor || head.version > floor.version || head.rebased) floors.set(entity, head);
    }
    hints = controlSnapshotHints(state);
  }
  return state;
}

test.each([
  ['with', true],
  ['without', false],
])('members fold the same state from editions in any order, also repeated, %s ranked roles', (_, isRanked) => {
  const deliveries = randomHistory(isRanked).chain((community) => {
    const { editions } = community;
    const everything = fc.shuffledSubarray(editions, { minLength: editions.length });
    const order = fc.tuple(everything, fc.subarray(editions)).map(([all, repeated]) => [...repeated, ...all]);
    return fc.record({ community: fc.constant(community), order, batchSize: fc.integer({ min: 1, max: 12 }) });
  });
  fc.assert(
    fc.property(deliveries, ({ batchSize, community, order }) => {
      const batches = Array.from({ length: Math.ceil(order.length / batchSize) }, (__, index) =>
        order.slice(index * batchSize, (index + 1) * batchSize),
      );
      const arrived = foldAsTheyArrive(community, batches);
      clearControlEditionMemos();
      const atOnce = foldControlState(community.editions, community.communityId, community.owner, nowMs());
      expect(seen(arrived)).toBe(seen(atOnce));
    }),
    { numRuns: 150 },
  );
});
