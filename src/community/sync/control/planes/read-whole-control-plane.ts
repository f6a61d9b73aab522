import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlScopeNames } from './plane-scope.ts';
import { quorumOf } from './plane-status.ts';
import { isComingWhole } from './read-plane-batch.ts';
import { giveUpWholeRead } from './read-plane-scopes.ts';
import { readControlPlane } from './read-planes.ts';

/** For somebody who waits. Over a slow network a first page can take this long; one that isn't there by then won't come. */
export const SILENT_MS = 25_000;

export interface WholeReadPatience {
  /** Once most relays have been read to the end, the last ones get no longer than this. */
  readonly graceMs?: number;
  /** Ends the read when so many relays have said nothing for this long that it can't be most of them any more. */
  readonly silentMs?: number;
}

/** All control entries there are. `reached`: how many relays have answered; `isTruncated`: one has more than we read. */
export async function readWholeControlPlane(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  { graceMs, silentMs }: WholeReadPatience = {},
): Promise<{ readonly reached: number; readonly isTruncated: boolean }> {
  const quorum = quorumOf(community.relays.length);
  let reached = 0;
  let isTruncated = false;
  const isOver = new AbortController();
  const { signal } = isOver;
  const scopes = controlScopeNames(community);
  const waitForMost = async (ms: number) => {
    do await sleep(ms, signal);
    while (!signal.aborted && reached + scopes.filter(isComingWhole).length >= quorum);
    if (signal.aborted) return;
    for (const scope of scopes) if (!isComingWhole(scope)) giveUpWholeRead(scope);
  };
  await new Promise<void>((resolve, reject) => {
    const onReached = () => {
      reached++;
      if (graceMs !== undefined && reached === quorum) void sleep(graceMs, signal).then(resolve);
    };
    const onTruncated = () => {
      isTruncated = true;
    };
    readControlPlane(pool, community, { exhaustive: true, onReached, onTruncated }).then(() => resolve(), reject);
    if (silentMs !== undefined) void waitForMost(silentMs).then(resolve);
  });
  isOver.abort();
  return { reached, isTruncated };
}
