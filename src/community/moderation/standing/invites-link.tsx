import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { useClosedInviteCount } from '#src/community/admin/invites/received/closed-invites.ts';
import { useDirectInvites } from '#src/community/admin/invites/received/use-invite-inbox.ts';

const WAITING = messageDescriptor({
  id: 'invitesPage.waiting',
  defaultMessage: '{count, plural, one {Look at your invite} other {Look at your # invites}}',
});

/** A link to the received invites. Invites by strangers aren't shown anywhere else. */
export function InvitesLink() {
  const { formatMessage } = useAppIntl();
  const count = useDirectInvites().length + useClosedInviteCount();
  if (count === 0) return null;
  return (
    <Link to="/invites" className={`${buttonClass()} mt-4`}>
      {formatMessage(WAITING, { count })}
    </Link>
  );
}
