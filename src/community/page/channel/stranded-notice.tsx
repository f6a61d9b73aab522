import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useStrandedRecovery } from '#src/community/admin/join/use-stranded-recovery.ts';
import { useRootStanding } from '#src/community/sync/rekey/use-stranded.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { Notice } from './posting-notice.tsx';

const MESSAGES = messageDescriptorMap({
  waiting: { id: 'tavrinePage.stranded.waiting', defaultMessage: "You're in, and waiting for the new keys." },
  descriptionRecover: {
    id: 'tavrinePage.stranded.descriptionRecover',
    defaultMessage:
      'The community has changed its keys since your invite link was made. You get the new ones by yourself as soon as whoever made the link is online. Then you can read what is new, and write.',
  },
  title: { id: 'tavrinePage.stranded.title', defaultMessage: 'This invite link is out of date.' },
  description: {
    id: 'tavrinePage.stranded.description',
    defaultMessage:
      "The community changed its keys after this link was made, so you're on an older version and can't read new messages. Ask whoever invited you for a fresh invite, or ask a moderator to send you the current keys.",
  },
  checkAgain: { id: 'tavrinePage.stranded.checkAgain', defaultMessage: 'Check again' },
});

/** Shown to a member who missed a change of keys. */
export function StrandedNotice() {
  const { formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const isDeadEnd = useRootStanding(community) === 'dead-end';
  const { canRecover, checkNow, checking } = useStrandedRecovery(community, isDeadEnd);
  const button = (
    <Button busy={checking} onClick={() => void checkNow()}>
      {formatMessage(MESSAGES.checkAgain)}
    </Button>
  );
  return (
    <Notice title={formatMessage(canRecover ? MESSAGES.waiting : MESSAGES.title)} action={canRecover && button}>
      {formatMessage(canRecover ? MESSAGES.descriptionRecover : MESSAGES.description)}
    </Notice>
  );
}
