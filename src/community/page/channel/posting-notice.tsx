// Replaces the composer for members who can't write.
import { useMutation } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { formatDateTime } from '#src/core/time-format.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useCommunityActions } from '#src/community/admin/use-community-actions.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { PostingNoticeKind } from './posting-notice-kind.ts';

const StrandedNotice = lazyPart('elsewhere', async () => (await import('./stranded-notice.tsx')).StrandedNotice);

const MESSAGES = messageDescriptorMap({
  dissolvedTitle: {
    id: 'tavrinePage.dissolved.title',
    defaultMessage: 'This community was dissolved by its owner.',
  },
  dissolvedDescription: {
    id: 'tavrinePage.dissolved.description',
    defaultMessage: "It's now read-only. You can still browse the history, or remove it from your list.",
  },
  excludedTitle: {
    id: 'tavrinePage.excluded.title',
    defaultMessage: 'You no longer have access to this community.',
  },
  excludedDescription: {
    id: 'tavrinePage.excluded.description',
    defaultMessage:
      "A moderator changed its keys without you. Your history stays readable; new messages won't. It reappears if you're re-invited, or you can leave.",
  },
  leave: { id: 'tavrinePage.excluded.leave', defaultMessage: 'Leave' },
  timedOut: {
    id: 'tavrinePage.timedOut.banner',
    defaultMessage: "You're timed out until {until}. You can read, but not post.",
  },
  cantSend: { id: 'useChannel.cantSend', defaultMessage: "You can't send messages in this channel." },
  keyPending: { id: 'tavrinePage.composer.keyPending', defaultMessage: 'Your key to post here is on its way.' },
  leaveFailed: { id: 'tavrinePage.leave.failed', defaultMessage: "Couldn't leave" },
});

export function PostingNotice({ kind }: { readonly kind: PostingNoticeKind }) {
  'use no memo'; // The compiler would keep the times in the previous language.
  const { formatMessage } = useAppIntl();
  const { timedOutUntil = 0 } = useCommunityPage();
  switch (kind) {
    case 'dissolved':
      return (
        <Notice title={formatMessage(MESSAGES.dissolvedTitle)} action={<LeaveButton text={COMMON_MESSAGES.remove} />}>
          {formatMessage(MESSAGES.dissolvedDescription)}
        </Notice>
      );
    case 'excluded':
      return (
        <Notice title={formatMessage(MESSAGES.excludedTitle)} action={<LeaveButton text={MESSAGES.leave} />}>
          {formatMessage(MESSAGES.excludedDescription)}
        </Notice>
      );
    case 'stranded':
      return (
        <SeldomPart>
          <StrandedNotice />
        </SeldomPart>
      );
    case 'timed-out':
      return <Notice>{formatMessage(MESSAGES.timedOut, { until: formatDateTime(timedOutUntil) })}</Notice>;
    case 'cannot-send':
      return <Notice>{formatMessage(MESSAGES.cantSend)}</Notice>;
    case 'key-pending':
      return <Notice>{formatMessage(MESSAGES.keyPending)}</Notice>;
  }
}

interface NoticeProps {
  readonly title?: string;
  readonly action?: ReactNode;
  readonly children: ReactNode;
}

export const Notice = ({ action, children, title }: NoticeProps) => (
  <div
    role="status"
    className="mx-4 mb-4 flex flex-wrap items-center gap-x-4 gap-y-2 rounded-lg bg-secondary px-4 py-3 text-sm text-muted-foreground max-sidebar:mx-2 max-sidebar:mb-2"
  >
    <div className="min-w-60 flex-1">
      {title && <p className="font-semibold text-foreground">{title}</p>}
      <p>{children}</p>
    </div>
    {action}
  </div>
);

/** The member has no access any more, so leaving only means removing the community from the list. */
function LeaveButton({ text }: { readonly text: { readonly id: string; readonly defaultMessage: string } }) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { drop } = useCommunityActions(useCommunityPage().community);
  const { isPending, mutate: leave } = useMutation({
    networkMode: 'always',
    mutationFn: () => drop(),
    onSuccess: () => navigate('/'),
    onError: (error) => toastFailure(formatMessage(MESSAGES.leaveFailed), error),
  });
  return (
    <Button variant="destructive" busy={isPending} onClick={() => leave()}>
      {formatMessage(text)}
    </Button>
  );
}
