// Somebody may change the community while its founder is bringing everything to a new root. Nobody looks at the old place
// any more, so whoever has made the change brings it along.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import type { Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { foldControlPlaneExhaustive } from '../control/fold-whole-control.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { carryEditions } from './carry-editions.ts';

/** Resolves to how many there were. */
export function carryLateEditions(pool: Pick<RelayPool, 'relay'>, community: Community, self: Pubkey): Promise<number> {
  const { idHex, rootEpoch } = community;
  const { pk, sk } = currentControlStreamKey(community);
  if (rootEpoch === 0n || !sk) return Promise.resolve(0);
  const findLate = async (state: ControlState | undefined): Promise<ControlEdition[]> => {
    const present = state && (await controlSnapshotIds(idHex, pk));
    if (!present) return [];
    return [...state.headEditions.values()].filter(
      ({ author, opened }) => author === self && !present.has(opened.rumorId),
    );
  };
  return runSerialByKey(idHex, async () => {
    if ((await findLate(await foldKnownControl(community))).length === 0) return 0;
    // Mostly this device has only not read yet what is there.
    const late = await findLate((await foldControlPlaneExhaustive(pool, community))?.folded);
    if (late.length > 0) await carryEditions(pool, community, community, late, () => {});
    return late.length;
  });
}
