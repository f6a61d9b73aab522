// The state of communities that no screen shows: a new channel has to be followed live although nobody looks.
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import { currentControlStreamKey } from '#src/community/protocol/editions/control-stream-keys.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlFromStore, loadFoldedControlState } from '../control/fold-control.ts';
import { isControlPlaneTruncated } from '../control/planes/plane-status.ts';
import { controlSnapshotIds } from '../store/control-snapshot-marks.ts';

/** Folds what the device has of a community, and keeps the result as its last state. */
export async function refreshCommunityState(community: Community): Promise<ControlState | undefined> {
  const { idHex, rootEpoch } = community;
  // After a change of the root only the entries that came along count, so they must be known.
  const isKnown = rootEpoch === 0n || (await controlSnapshotIds(idHex, currentControlStreamKey(community).pk));
  if (!isKnown) return loadFoldedControlState(idHex);
  const state = await foldControlFromStore(community);
  // Nothing was read yet, or not all: screens must not take that for the community.
  if (state.heads.size > 0 && !isControlPlaneTruncated(community)) await writeFolded(foldStateKey(idHex), state);
  return state;
}
