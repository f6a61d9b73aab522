import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { foldControlFromStore, loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import type { CommunityListAction } from '#src/community/sync/list/types.ts';

/** Who changes a joined community, and what a change takes. */
export interface CommunityAccess {
  readonly pool: Pick<RelayPool, 'relay'>;
  readonly user: SignedInUser;
  /** With the keys that this account holds now. */
  readonly community: Community;
  /** Changes the account's published list. */
  readonly changeList: (action: CommunityListAction) => Promise<unknown>;
}

export const NOT_READY = { id: 'useCommunityActions.notReady', defaultMessage: 'Not ready.' };

/** As this device's store has it, or else as a screen has last shown it. Whoever changes something asks for it anew. */
export async function newestControlState(community: Community): Promise<ControlState> {
  const state = await foldControlFromStore(community).catch(() => loadFoldedControlState(community.idHex));
  if (!state) throw new Error(translate(NOT_READY));
  return state;
}
