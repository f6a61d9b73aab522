import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { staffTierOf } from '#src/community/protocol/roster/staff-tier-of.ts';
import type { Community, ControlState, Hex64 } from '#src/community/protocol/types.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';

export interface ShareEligibility {
  readonly community: Community | undefined;
  readonly folded: ControlState | undefined;
  readonly isEligible: boolean;
  readonly isLoading: boolean;
}

/** Only the owner and admins decide whether a community is listed publicly. */
export const mayListCommunity = (
  control: Pick<ControlState, 'ownerHex' | 'roster'> | undefined,
  me: Pubkey | undefined,
): boolean =>
  control !== undefined && me !== undefined && (control.ownerHex === me || staffTierOf(control.roster, me) === 'admin');

export function useShareEligibility(idHex: Hex64): ShareEligibility {
  const me = useCurrentUser().user?.pubkey;
  const community = useCommunity(idHex);
  const { data: folded, isLoading } = useControlState(community);
  const isEligible = community !== undefined && mayListCommunity(folded, me);
  // Still loading until the stored entries have been folded.
  return { community, folded, isEligible, isLoading: isLoading || (community !== undefined && !folded) };
}
