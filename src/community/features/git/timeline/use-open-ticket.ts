import type { EventId } from '#src/core/contracts/ids.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** Opens a ticket beside the open channel, where threads are shown. */
export function useOpenTicket(): (ticketId: EventId) => void {
  const { channel, communityId } = useCommunityPage();
  const navigate = useNavigate();
  return (ticketId) =>
    void navigate(buildRoutePath({ kind: 'tavrine', communityId, channelId: channel?.idHex, threadRoot: ticketId }));
}
