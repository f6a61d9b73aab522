import { TriangleAlert } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { usePendingGuestbookJoin } from '#src/community/admin/guestbook/use-pending-guestbook-join.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { Notice } from './posting-notice.tsx';

const MESSAGES = messageDescriptorMap({
  signing: {
    id: 'pendingJoinNotice.signing',
    defaultMessage:
      "Finishing your join: waiting for your signer to approve it. Other members won't see you until it does.",
  },
  failed: {
    id: 'pendingJoinNotice.failed',
    defaultMessage:
      "Other members can't see you here yet: your join hasn't been signed or reached the community's relays. OSTREL keeps retrying.",
  },
});
/** Most signers are faster. */
const SIGNING_MS = 1_500;
const ICON = 'mr-2 inline size-4';

/** Shown until other members can see that the user has joined. */
export function PendingJoinNotice() {
  const { formatMessage } = useAppIntl();
  const { retry, state } = usePendingGuestbookJoin(useCommunityPage().community);
  const isWaiting = useDelayedFlag(state === 'signing', SIGNING_MS);
  if (isWaiting) {
    return (
      <Notice>
        <Spinner className={ICON} />
        {formatMessage(MESSAGES.signing)}
      </Notice>
    );
  }
  if (state !== 'failed') return null;
  return (
    <Notice action={<Button onClick={retry}>{formatMessage(COMMON_MESSAGES.retry)}</Button>}>
      <TriangleAlert aria-hidden className={ICON} />
      {formatMessage(MESSAGES.failed)}
    </Notice>
  );
}
