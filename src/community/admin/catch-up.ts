import { sleep, steadyMs } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlPlaneScope } from '#src/community/sync/control/planes/plane-scope.ts';
import { readPlaneScopes } from '#src/community/sync/control/planes/read-plane-scopes.ts';
import { settleAfterFirstSuccess } from '#src/community/sync/control/settle-after-first-success.ts';
import type { CommunityAccess } from './community-access.ts';

/** Once a relay has answered, the others get this long. */
const GRACE_MS = 300;
const LONGEST_MS = 1_500;
/** Whoever takes a role from fifty members doesn't ask fifty times. */
const GOOD_FOR_MS = 5_000;
const caughtUpMs = new WeakMap<Community, number>();

/**
 * Brings to this device what others have changed of the community. Most changes write a whole entry anew: made on what the
 * device knew before, one would undo theirs. It never fails, and waits for no slow relay. `goodForMs`: how long ago the last
 * time may be.
 */
export async function catchUp(
  { community, pool }: Pick<CommunityAccess, 'community' | 'pool'>,
  goodForMs = GOOD_FOR_MS,
): Promise<void> {
  if (steadyMs() - (caughtUpMs.get(community) ?? -Infinity) < goodForMs) return;
  const read = async (relay: RelayUrl) => {
    let isReached = false;
    const onReached = () => {
      isReached = true;
    };
    await readPlaneScopes(pool, relay, [{ ...controlPlaneScope(community, relay), onReached }]);
    if (!isReached) throw new Error(`${relay} did not answer`);
  };
  const isOver = new AbortController();
  const answers = settleAfterFirstSuccess(community.relays.map(read), GRACE_MS);
  await Promise.race([answers, sleep(LONGEST_MS, isOver.signal)]);
  isOver.abort();
  caughtUpMs.set(community, steadyMs());
}
