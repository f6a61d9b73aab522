import { UserRoundPlus } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const INVITE = { id: 'inviteDialog.invite', defaultMessage: 'Invite' };

/** Always visible to members who may create links. Others find the dialog in the menus. */
export function InviteButton() {
  const { formatMessage } = useAppIntl();
  const { can, isDissolved } = useCommunityPage();
  const openDialog = useOpenPageDialog();
  if (!can.createInvite || isDissolved) return null;
  return (
    <IconButton
      label={formatMessage(INVITE)}
      className="column-wide size-7 touch:size-11"
      onClick={() => openDialog({ kind: 'invite' })}
    >
      <UserRoundPlus className="size-4" />
    </IconButton>
  );
}
