import type { RefObject } from 'react';
import { parseRoutePath, buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useChannelSteps } from './use-channel-steps.ts';

export interface CommunityStepsProps {
  /** The last key press. If it came before this code had loaded, it still opens the channel. */
  readonly lastKey: RefObject<KeyboardEvent | undefined>;
}

/** Alt with an arrow key opens the next channel of a community, in the order of its column. */
export function CommunitySteps({ lastKey }: CommunityStepsProps): null {
  const navigate = useNavigate();
  const route = parseRoutePath(useLocation().pathname);
  const communityId = route?.kind === 'tavrine' ? route.communityId : undefined;
  const channels = useCommunityChannels(useCommunity(communityId));
  useChannelSteps(
    communityId ? channels.map(({ idHex }) => idHex) : [],
    route?.kind === 'tavrine' ? route.channelId : undefined,
    (channelId) => communityId && void navigate(buildRoutePath({ kind: 'tavrine', communityId, channelId })),
    lastKey,
  );
  return null;
}
