// A member may change the community while its founder is carrying everything over to a new root. The old address isn't
// read any more, so the member's device carries the change over.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { lateEditions } from '#src/community/protocol/fold/late-editions.ts';
import type { Community, ControlEdition, ControlState } from '#src/community/protocol/types.ts';
import { foldKnownControl } from '../control/fold-control.ts';
import { foldControlPlaneExhaustive } from '../control/fold-whole-control.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { carryEditions } from './carry-editions.ts';

/** Founding a root takes time, so changes from shortly before may also be missing. */
const FOUNDING_SECS = 86_400;

/** Resolves to the number of entries carried over. */
export function carryLateEditions(pool: Pick<RelayPool, 'relay'>, community: Community, self: Pubkey): Promise<number> {
  const { heldRoots, idHex, rootEpoch } = community;
  const { pk, sk } = currentControlStreamKey(community);
  if (rootEpoch === 0n || !sk) return Promise.resolve(0);
  const movedSecs = heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? 0;
  const findLate = async (): Promise<ControlEdition[]> => {
    const present = await controlSnapshotIds(idHex, pk);
    if (!present) return [];
    const written = lateEditions(await loadControlEditions(idHex), present, self, movedSecs - FOUNDING_SECS);
    const state = written.length > 0 ? await foldKnownControl(community, written) : undefined;
    return written.filter((edition) => isHead(state, edition));
  };
  return runSerialByKey(idHex, async () => {
    if ((await findLate()).length === 0) return 0;
    // Usually the entries exist, and this device just hasn't read them yet.
    const late = (await foldControlPlaneExhaustive(pool, community)) ? await findLate() : [];
    if (late.length > 0) await carryEditions(pool, community, community, late, () => {});
    return late.length;
  });
}

const isHead = (state: ControlState | undefined, { entityId, opened }: ControlEdition): boolean =>
  state?.headEditions.get(bytesToHex(entityId))?.opened.rumorId === opened.rumorId;
