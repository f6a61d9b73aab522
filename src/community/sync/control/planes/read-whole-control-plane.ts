import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { controlScopeNames } from './plane-scope.ts';
import { quorumOf } from './plane-status.ts';
import { isComingWhole } from './read-plane-batch.ts';
import { giveUpWholeRead } from './read-plane-scopes.ts';
import { readControlPlane } from './read-planes.ts';

/** Time-out when the user is waiting. On a slow network, the first page can take this long. */
export const SILENT_MS = 25_000;

export interface WholeReadPatience {
  /** How long the remaining relays may take once a majority has been read completely. */
  readonly graceMs?: number;
  /** If so many relays are silent for this long that a majority can't be reached, the read ends. */
  readonly silentMs?: number;
}

/**
 * Reads all control entries. `reached`: number of relays that answered. `isTruncated`: whether any has more than was
 * read.
 */
export async function readWholeControlPlane(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  { graceMs, silentMs }: WholeReadPatience = {},
): Promise<{ readonly reached: number; readonly isTruncated: boolean }> {
  const quorum = quorumOf(community.relays.length);
  let reached = 0;
  let isTruncated = false;
  const controller = new AbortController();
  const { signal } = controller;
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
  controller.abort();
  return { reached, isTruncated };
}
