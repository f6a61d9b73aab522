import { useEffect, useEffectEvent } from 'react';
import { parseEventId } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** Opens the ticket named in the `ticket` parameter of a notification's link. */
export function useTicketAddress(): void {
  const { search } = useLocation();
  const { channel, communityId } = useCommunityPage();
  const navigate = useNavigate();
  const ticketId = parseEventId(new URLSearchParams(search).get('ticket'));
  const open = useEffectEvent((threadRoot: string) => {
    const route = { kind: 'tavrine', communityId, channelId: channel?.idHex, threadRoot } as const;
    void navigate(buildRoutePath(route), { replace: true });
  });
  useEffect(() => {
    if (ticketId) open(ticketId);
  }, [ticketId]);
}
