import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { quorumOf } from './plane-status.ts';
import { readControlPlane } from './read-planes.ts';

/**
 * All control entries there are. `reached`: how many relays have answered; `isTruncated`: one has more than was read. With
 * `graceMs`, the last relays get no longer than that once most have been read to the end.
 */
export async function readWholeControlPlane(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  graceMs?: number,
): Promise<{ readonly reached: number; readonly isTruncated: boolean }> {
  let reached = 0;
  let isTruncated = false;
  const isOver = new AbortController();
  await new Promise<void>((resolve, reject) => {
    const onReached = () => {
      reached++;
      if (graceMs === undefined || reached !== quorumOf(community.relays.length)) return;
      void sleep(graceMs, isOver.signal).then(resolve);
    };
    const onTruncated = () => {
      isTruncated = true;
    };
    readControlPlane(pool, community, { exhaustive: true, onReached, onTruncated }).then(() => resolve(), reject);
  });
  isOver.abort();
  return { reached, isTruncated };
}
