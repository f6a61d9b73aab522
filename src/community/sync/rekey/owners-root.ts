// Whoever was sent away still has the old keys, and can have relays delete the announcement of the new ones. Members who were
// away meanwhile then follow him to a root of his own, where nobody has banned him. The owner's word leads them out again.
import { bytesToHex } from '@noble/hashes/utils.js';
import { BoundedMap } from '#src/core/bounded-map.ts';
import { deviceMs } from '#src/core/clock.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import { parseStringArray } from '#src/community/protocol/json/strict-json.ts';
import { banListEntityId } from '#src/community/protocol/keys/entity-ids.ts';
import { EDITION } from '#src/community/protocol/kinds.ts';
import type { Community, ControlState, HeldRoot } from '#src/community/protocol/types.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { readControlPlane } from '../control/planes/read-planes.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';
import { openRivalRoot } from './adopt-root.ts';
import type { KeyReader } from './key-reader.ts';

const REREAD_MS = 600_000;
const readAtMs = new BoundedMap<CommunityId, number>(64);

/**
 * The community under the root that the owner has founded at `prior`, if the owner had banned the founder of the present one
 * there. Nobody else's ban counts: former staff can still write at that address.
 */
export async function findOwnersRoot(
  pool: Pick<RelayPool, 'relay'>,
  rivals: readonly RekeyChunk[],
  community: Community,
  prior: HeldRoot,
  state: ControlState,
  reader: KeyReader,
): Promise<Community | undefined> {
  const { idHex, owner, refounder } = community;
  if (!refounder || refounder === owner) return undefined;
  const ofOwner = rivals.filter(({ rotator }) => rotator === owner);
  if (ofOwner.length === 0) return undefined;
  const isBanned = async () => (await leftBehindBans(community)).includes(refounder);
  if (!(await isBanned())) {
    // Where two have once founded the community anew at the same time, there is always a rival.
    if (deviceMs() < (readAtMs.get(idHex) ?? 0) + REREAD_MS) return undefined;
    readAtMs.set(idHex, deviceMs());
    await readControlPlane(pool, atRoot(community, prior)).catch(() => []); // The next look tries again.
    if (!(await isBanned())) return undefined;
  }
  return openRivalRoot(ofOwner, community, prior, state, reader);
}

/** Whom the owner's last list names that did not come along to the present root. */
async function leftBehindBans(community: Community): Promise<readonly string[]> {
  const { id, idHex, owner } = community;
  const present = await controlSnapshotIds(idHex, currentControlStreamKey(community).pk);
  const entity = bytesToHex(banListEntityId(id));
  const [last] = (await loadControlEditions(idHex))
    .filter(
      ({ author, entityId, vsk }) => vsk === EDITION.banList && author === owner && bytesToHex(entityId) === entity,
    )
    .toSorted((a, b) => Number(b.version - a.version));
  if (!last || present?.has(last.opened.rumorId)) return [];
  return parseStringArray(last.content)?.map((member) => member.toLowerCase()) ?? [];
}

function atRoot(community: Community, { controlPk, epoch, key }: HeldRoot): Community {
  const { controlPk: _, controlRoot: __, ...rest } = community;
  const heldRoots = community.heldRoots.filter((held) => held.epoch <= epoch);
  return { ...rest, root: key, rootEpoch: epoch, heldRoots, ...(controlPk && { controlPk }) };
}
