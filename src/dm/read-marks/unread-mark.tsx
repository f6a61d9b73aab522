import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useHasUnreadDms } from './unread-dms.ts';

const UNREAD = messageDescriptor({ id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' });

interface DmUnreadMarkProps {
  readonly className: string;
}

/** The badge on links to private messages while one is unread. */
export function DmUnreadMark({ className }: DmUnreadMarkProps) {
  const { formatMessage } = useAppIntl();
  return useHasUnreadDms() && <UnreadDot label={formatMessage(UNREAD)} className={className} />;
}
