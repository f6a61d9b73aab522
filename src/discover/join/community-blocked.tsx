import { Ban } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { NoticePage } from './notice-page.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'communityBlocked.title', defaultMessage: 'This community is unavailable in OSTREL' },
  backToBase: { id: 'invitePage.backToBase', defaultMessage: 'Back to base' },
});

/** Stands in place of a community that the operator has blocked. */
export function CommunityBlocked() {
  const { formatMessage } = useAppIntl();
  return (
    <NoticePage icon={<Ban />} title={formatMessage(MESSAGES.title)}>
      <Link to="/" className={buttonClass()}>
        {formatMessage(MESSAGES.backToBase)}
      </Link>
    </NoticePage>
  );
}
