import { sleep, steadyMs } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlPlaneScope } from '#src/community/sync/control/planes/plane-scope.ts';
import { readPlaneScopes } from '#src/community/sync/control/planes/read-plane-scopes.ts';
import { settleAfterFirstSuccess } from '#src/community/sync/control/settle-after-first-success.ts';
import type { CommunityAccess } from './community-access.ts';

/** How long the other relays may take after the first has answered. */
const GRACE_MS = 300;
/** How long the first may take. Without any answer, the change couldn't be published either. */
const LONGEST_MS = 8_000;
/** So that removing a role from fifty members doesn't query the relays fifty times. */
const GOOD_FOR_MS = 5_000;
const caughtUpMs = new WeakMap<Community, number>();

/**
 * Fetches others' changes to the community. Most changes rewrite a whole entry, so one based on stale data would undo
 * theirs. Never rejects and doesn't wait for slow relays. `goodForMs`: skips the request if the last one is at most
 * this old.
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
  const controller = new AbortController();
  const answers = settleAfterFirstSuccess(community.relays.map(read), GRACE_MS);
  const results = await Promise.race([answers, sleep(LONGEST_MS, controller.signal)]);
  controller.abort();
  if (results?.some(({ status }) => status === 'fulfilled')) caughtUpMs.set(community, steadyMs());
}
