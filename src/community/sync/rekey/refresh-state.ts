import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';

/** A relay that says nothing would hold up the new keys by a minute, and with them all that is written meanwhile. */
const GRACE_MS = 4_000;

/**
 * What the relays say by now of who may change keys. `known` can be from the last visit: whoever was banned since then still
 * holds the old keys, and could hand out new ones. Once one relay has answered, the others get a moment to do the same.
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
