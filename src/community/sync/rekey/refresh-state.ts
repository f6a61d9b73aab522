import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';

/**
 * What the relays say by now of who may change keys. `known` can be from the last visit: whoever was banned since then still
 * holds the old keys, and could hand out new ones.
 */
export async function refreshState(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  known: ControlState,
): Promise<ControlState> {
  await readControlPlane(pool, community).catch(() => []);
  return (await foldKnownControl(community).catch(() => undefined)) ?? known;
}
