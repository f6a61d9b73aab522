import { useBackOrHome } from '#src/shell/routes/navigation.ts';
import { usePageId } from '#src/shell/routes/router.tsx';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { HistoryAuditView } from './history-audit-view.tsx';

/** Covers the page until it is closed. */
export function HistoryAuditPage() {
  const communityId = usePageId();
  const community = useCommunity(communityId);
  const leave = useBackOrHome(`/c/${encodeURIComponent(communityId)}`);
  return community && <HistoryAuditView community={community} onClose={leave} />;
}
