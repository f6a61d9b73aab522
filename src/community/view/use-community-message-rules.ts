import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityDissolved } from '#src/community/sync/control/use-community-dissolved.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { communityMessageRules, type CommunityMessageRules } from './community-message-rules.ts';

/** If `enabled` is `false`, this doesn't trigger relay requests. */
export function useCommunityMessageRules(community: Community | undefined, enabled = true): CommunityMessageRules {
  const { data: state } = useControlState(community, enabled);
  const { data: dissolvedAtMs } = useCommunityDissolved(community, enabled);
  const viewer = useCurrentUser().user?.pubkey;
  return communityMessageRules(community, state, viewer, dissolvedAtMs ?? undefined);
}
