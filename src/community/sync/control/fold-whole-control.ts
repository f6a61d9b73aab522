import { bytesToHex } from '@noble/hashes/utils.js';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import type { Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { foldAndRemember, loadStoredControl } from './fold-control.ts';
import { quorumOf } from './planes/plane-status.ts';
import { readWholeControlPlane, SILENT_MS } from './planes/read-whole-control-plane.ts';

/** A relay that says nothing would keep somebody in office for most of a minute. */
const GRACE_MS = 3_000;

/**
 * Reads all that the relays hold. Nothing when too few have answered to be sure. `served` are the hashes of all editions
 * that were found, and of those that the heads follow. `isPatient`: every relay gets all the time it needs, for what can't be
 * taken back and nobody waits for. `enough`: how many relays must have answered, most of them when it is left out.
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
    if (community.rootEpoch > 0n && !snapshotIds) return undefined;
    const folded = await foldAndRemember(community, rumors, snapshotIds);
    const found = decodeControlEditions(rumors).map(({ selfHash }) => selfHash);
    const followed = [...folded.headEditions.values()].flatMap(({ prevHash }) => prevHash ?? []);
    return { folded, served: new Set([...found, ...followed].map(bytesToHex)) };
  } catch {
    return undefined; // Nobody may act on what could not be read.
  }
}
