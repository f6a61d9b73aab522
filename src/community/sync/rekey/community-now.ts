import type { CommunityId } from '#src/core/contracts/ids.ts';
import { deriveControlStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '../list/join-material.ts';
import { markControlSnapshot } from '../store/control-snapshot-marks.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import type { KeyAccess } from './types.ts';

/** With the keys that the account has by now. */
export function communityNow({ entryNow }: Pick<KeyAccess, 'entryNow'>, idHex: CommunityId): Community | undefined {
  const entry = entryNow(idHex);
  return entry && communityFromEntry(entry);
}

/** Puts the community's root, and the older ones, on all devices of the account. */
export async function saveNewRoot({ changeList, entryNow }: KeyAccess, next: Community): Promise<void> {
  const prior = entryNow(next.idHex)?.current;
  if (prior?.root_epoch === 0) await noteFirstEntries(next).catch(() => {}); // The next look at that place notes what is left.
  await changeList({ type: 'refresh-current', current: joinMaterialFromCommunity(next, { prior }) });
}

/**
 * Until the first change of keys all entries stood at one address. This is the last moment at which that can be told, and
 * whoever has to go may have them deleted right now.
 */
async function noteFirstEntries({ heldRoots, id, idHex }: Community): Promise<void> {
  const first = heldRoots.find(({ epoch }) => epoch === 0n);
  if (!first) return;
  const streamPk = first.controlPk ?? deriveControlStreamKey(first.key, id, 0n).pk;
  const rumors = await loadPlaneRumors(idHex, 'control');
  await markControlSnapshot(
    idHex,
    rumors.map((rumor) => ({ ...rumor, streamPk })),
  );
}
