import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { MentionBadge } from '#src/shell/ui/status/mention-badge.tsx';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useGroupUnread } from './use-group-unread.ts';
import { useJoinedServers } from './use-joined-servers.ts';

const UNREAD = { id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' };

/** The badge on a server's link when its groups have unread messages. */
export function ServerUnreadMark({ relayUrl }: { readonly relayUrl: RelayUrl }) {
  const { formatMessage } = useAppIntl();
  const server = useJoinedServers().find(({ relay }) => relay === relayUrl);
  const groupIds = (server?.groups ?? []).map(({ id }) => id);
  const { anyMention, anyUnread } = useGroupUnread(relayUrl, groupIds);
  if (anyMention) return <MentionBadge />;
  return anyUnread && <UnreadDot label={formatMessage(UNREAD)} />;
}
