// Keeps the state of communities up to date that aren't open, because new channels must be added to the live
// subscription.
import { foldStateKey } from '#src/core/names/kv-prefixes.ts';
import { writeFolded } from '#src/core/store/fold-cache.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { controlMemoryVisit } from '../control/control-memory.ts';
import { foldKnownControl, loadFoldedControlState } from '../control/fold-control.ts';
import { readyToStore } from '../control/folding/control-folder.ts';
import { isControlPlaneTruncated } from '../control/planes/plane-status.ts';
import { isLastKnownRoot, showFirstEntries } from './check-keys.ts';

/** Folds the stored entries of a community. Screens get the result as soon as it is known to be the present state. */
export async function refreshCommunityState(community: Community): Promise<ControlState | undefined> {
  const { idHex } = community;
  const visit = controlMemoryVisit();
  const state = await foldKnownControl(community);
  if (!state) return loadFoldedControlState(idHex);
  // Doesn't store incomplete states or those of former roots, because components would show them.
  if (state.heads.size > 0 && !isControlPlaneTruncated(community)) {
    const store = () => {
      // Nothing is stored after the account has logged out.
      if (visit === controlMemoryVisit() && isLastKnownRoot(community)) void writeFolded(foldStateKey(idHex), state);
    };
    showFirstEntries(idHex, () => void readyToStore(state).then(store));
  }
  return state;
}
