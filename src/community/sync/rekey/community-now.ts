import type { CommunityId } from '#src/core/contracts/ids.ts';
import { isRootVoucher } from '#src/community/protocol/fold/root-voucher.ts';
import { deriveControlStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '../list/join-material.ts';
import { markControlSnapshot } from '../store/control-snapshot-marks.ts';
import type { KeyAccess } from './types.ts';

/** With the keys that the account has by now. */
export function communityNow({ entryNow }: Pick<KeyAccess, 'entryNow'>, idHex: CommunityId): Community | undefined {
  const entry = entryNow(idHex);
  return entry && communityFromEntry(entry);
}

/** Puts the community's root, and the older ones, on all devices of the account. */
export async function saveNewRoot({ changeList, entryNow }: KeyAccess, next: Community): Promise<void> {
  const prior = entryNow(next.idHex)?.current;
  if (prior?.root_epoch === 0) await noteFirstEntries(next).catch(() => {}); // Restoring notes what relays still have.
  await changeList({ type: 'refresh-current', current: joinMaterialFromCommunity(next, { prior }) });
}

/**
 * Up to the first change of keys all entries have the same address, so nothing notes it with them. Members who are locked out
 * may be having them deleted there right now.
 */
async function noteFirstEntries({ heldRoots, id, idHex }: Community): Promise<void> {
  const first = heldRoots.find(({ epoch }) => epoch === 0n);
  if (!first) return;
  const streamPk = first.controlPk ?? deriveControlStreamKey(first.key, id, 0n).pk;
  // The founder has vouched for the next root already, at its own address.
  const entries = (await loadControlEditions(idHex)).filter((edition) => !isRootVoucher(edition));
  await markControlSnapshot(
    idHex,
    entries.map(({ opened }) => ({ ...opened, streamPk })),
  );
}
