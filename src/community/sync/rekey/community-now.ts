import type { CommunityId } from '#src/core/contracts/ids.ts';
import { isRootVoucher } from '#src/community/protocol/fold/root-voucher.ts';
import { deriveControlStreamKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadControlEditions } from '../control/load-control-editions.ts';
import { communityFromEntry, joinMaterialFromCommunity } from '../list/join-material.ts';
import { markControlSnapshot } from '../store/control-snapshot-marks.ts';
import type { KeyAccess } from './types.ts';

/** The community with the keys that the account has now. */
export function communityNow({ entryNow }: Pick<KeyAccess, 'entryNow'>, idHex: CommunityId): Community | undefined {
  const entry = entryNow(idHex);
  return entry && communityFromEntry(entry);
}

/** Saves the community's current and earlier roots for all of the account's devices. */
export async function saveNewRoot({ changeList, entryNow }: KeyAccess, next: Community): Promise<void> {
  const prior = entryNow(next.idHex)?.current;
  // The restore code also records entries that relays still have.
  if (prior?.root_epoch === 0) await noteFirstEntries(next).catch(() => {});
  await changeList({ type: 'refresh-current', current: joinMaterialFromCommunity(next, { prior }) });
}

/**
 * Until the first key change, all entries have the same address, so the address isn't recorded with them. Do that now,
 * because people who were locked out may already be having them deleted.
 */
async function noteFirstEntries({ heldRoots, id, idHex }: Community): Promise<void> {
  const first = heldRoots.find(({ epoch }) => epoch === 0n);
  if (!first) return;
  const streamPk = first.controlPk ?? deriveControlStreamKey(first.key, id, 0n).pk;
  // The founder has already published a voucher for the next root, which has its own address.
  const entries = (await loadControlEditions(idHex)).filter((edition) => !isRootVoucher(edition));
  await markControlSnapshot(
    idHex,
    entries.map(({ opened }) => ({ ...opened, streamPk })),
  );
}
