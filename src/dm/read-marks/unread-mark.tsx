import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { StartedConversationsProvider } from '../index/started-conversations-provider.tsx';
import { useHasUnreadDms } from './use-has-unread-dms.ts';

const UNREAD = messageDescriptor({ id: 'serverRail.unreadMessages', defaultMessage: 'Unread messages' });

interface DmUnreadMarkProps {
  readonly className: string;
}

/** Stands at the ways to private messages while one is unread. */
export const DmUnreadMark = (props: DmUnreadMarkProps) => (
  <StartedConversationsProvider>
    <Mark {...props} />
  </StartedConversationsProvider>
);

function Mark({ className }: DmUnreadMarkProps) {
  const { formatMessage } = useAppIntl();
  return useHasUnreadDms() && <UnreadDot label={formatMessage(UNREAD)} className={className} />;
}
