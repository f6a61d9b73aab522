import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useStrandedRecovery } from '#src/community/admin/join/use-stranded-recovery.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { Notice } from './posting-notice.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'tavrinePage.stranded.title', defaultMessage: 'This invite link is out of date.' },
  descriptionRecover: {
    id: 'tavrinePage.stranded.descriptionRecover',
    defaultMessage:
      "The community changed its keys after this link was made, so you're on an older version and can't read new messages. This checks for updated keys automatically; you can also ask whoever invited you for a fresh invite, or ask a moderator to send you the current keys.",
  },
  description: {
    id: 'tavrinePage.stranded.description',
    defaultMessage:
      "The community changed its keys after this link was made, so you're on an older version and can't read new messages. Ask whoever invited you for a fresh invite, or ask a moderator to send you the current keys.",
  },
  checkAgain: { id: 'tavrinePage.stranded.checkAgain', defaultMessage: 'Check again' },
});

/** For a member whom the others have left behind without knowing. */
export function StrandedNotice() {
  const { formatMessage } = useAppIntl();
  const { canRecover, checkNow, checking } = useStrandedRecovery(useCommunityPage().community, true);
  const button = (
    <Button busy={checking} onClick={() => void checkNow()}>
      {formatMessage(MESSAGES.checkAgain)}
    </Button>
  );
  return (
    <Notice title={formatMessage(MESSAGES.title)} action={canRecover && button}>
      {formatMessage(canRecover ? MESSAGES.descriptionRecover : MESSAGES.description)}
    </Notice>
  );
}
