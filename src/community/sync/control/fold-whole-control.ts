import { bytesToHex } from '@noble/hashes/utils.js';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import type { Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { foldAndRemember, hasCarriedOver, loadStoredControl } from './fold-control.ts';
import { quorumOf } from './planes/plane-status.ts';
import { readWholeControlPlane, SILENT_MS } from './planes/read-whole-control-plane.ts';

/** Limits how long a silent relay can delay the removal of a member's rights. */
const GRACE_MS = 3_000;

/**
 * Reads everything the relays have. Resolves to `undefined` if too few answered. `served`: the hashes of all editions
 * found and of those that the heads follow. `isPatient`: gives every relay the full time, for irreversible actions in
 * the background. `enough`: the number of relays that must answer, by default a majority.
 */
export async function foldControlPlaneExhaustive(
  pool: Pick<RelayPool, 'relay'>,
  community: Community,
  { enough = quorumOf(community.relays.length), isPatient = false } = {},
): Promise<{ readonly folded: ControlState; readonly served: ReadonlySet<Hex64> } | undefined> {
  try {
    const patience = isPatient ? {} : { graceMs: GRACE_MS, silentMs: SILENT_MS };
    const { isTruncated, reached } = await readWholeControlPlane(pool, community, patience);
    if (isTruncated || reached < enough) return undefined;
    const { rumors, snapshotIds } = await loadStoredControl(community);
    if (community.rootEpoch > 0n && !hasCarriedOver(rumors, snapshotIds)) return undefined;
    const folded = await foldAndRemember(community, rumors, snapshotIds);
    const found = decodeControlEditions(rumors).map(({ selfHash }) => selfHash);
    const followed = [...folded.headEditions.values()].flatMap(({ prevHash }) => prevHash ?? []);
    return { folded, served: new Set([...found, ...followed].map(bytesToHex)) };
  } catch {
    return undefined; // Don't allow actions based on incomplete data.
  }
}
