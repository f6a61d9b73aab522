import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { bestRolePosition } from '#src/community/protocol/roster/outranks.ts';
import type { ControlState } from '#src/community/protocol/types.ts';

const RANK_MS = 2_000;
const LOWEST_RANK = 10;

/** Delays by rank, starting with the owner. So usually one device acts, and the others find nothing left to do. */
export function waitForTurn({ ownerHex, roster }: ControlState, me: Pubkey, signal: AbortSignal): Promise<void> {
  const position = bestRolePosition(roster, me);
  const rank = me === ownerHex ? 0 : Math.min(LOWEST_RANK, (position ?? LOWEST_RANK) + 1);
  return sleep(RANK_MS * rank + Math.random() * RANK_MS, signal);
}
