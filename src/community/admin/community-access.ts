import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlFromStore, loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';

/** What a change to a joined community needs: the account, the relays and the current keys. */
export interface CommunityAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  /** Includes all keys that this account currently holds. */
  readonly community: Community;
  /** Changes the account's community list and publishes it. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
}

export const NOT_READY = { id: 'useCommunityActions.notReady', defaultMessage: 'Not ready.' };

/** The state in this device's store or, failing that, the one last folded. Each change should call this again. */
export async function newestControlState(community: Community): Promise<ControlState> {
  const state = await foldControlFromStore(community).catch(() => loadFoldedControlState(community.idHex));
  if (!state) throw new Error(translate(NOT_READY));
  return state;
}
