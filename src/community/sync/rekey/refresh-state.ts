import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';

/** Limits how long a silent relay can delay new keys and everything written under them. */
const GRACE_MS = 4_000;

/**
 * Reads the current permissions from relays before keys are accepted. `known` may be from the last visit: members who
 * were banned since still have the old keys and could send new ones. Once one relay has answered, the others get a
 * short time to do so.
 */
export async function refreshState(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  known: ControlState,
): Promise<ControlState> {
  let onReached = () => {};
  const isReached = new Promise<void>((resolve) => (onReached = resolve));
  const reading = readControlPlane(pool, community, { onReached }).catch(() => []);
  await Promise.race([reading, isReached.then(() => sleep(GRACE_MS))]);
  return (await foldKnownControl(community).catch(() => undefined)) ?? known;
}
