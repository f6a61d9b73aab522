import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { useInviteInbox } from '#src/community/admin/invites/received/use-invite-inbox.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';

const UNREAD = messageDescriptor({ id: 'invitesPage.row.unread', defaultMessage: 'Unread' });

interface InvitesMarkProps {
  readonly className: string;
}

/** Marks the buttons that lead to notifications while an invite is unread. */
export const InvitesMark = (props: InvitesMarkProps) => (
  <StartedConversationsProvider>
    <Mark {...props} />
  </StartedConversationsProvider>
);

function Mark({ className }: InvitesMarkProps) {
  const { formatMessage } = useAppIntl();
  return useInviteInbox().unreadCount > 0 && <UnreadDot label={formatMessage(UNREAD)} className={className} />;
}
