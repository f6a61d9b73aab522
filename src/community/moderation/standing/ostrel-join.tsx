import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { flagshipJoinKey } from '#src/core/names/later-query-keys.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CONFIGURED_INVITE_URL } from '#src/shell/routes/deployment-links.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useCreateAndJoin } from '#src/community/admin/join/use-create-and-join.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { OtherAccountButton } from './other-account-button.tsx';
import { ThresholdPage } from './threshold-page.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'ostrelJoin.title', defaultMessage: 'Joining OSTREL' },
  joinTitle: { id: 'ostrelJoin.joinTitle', defaultMessage: 'Join OSTREL' },
  join: { id: 'ostrelJoin.join', defaultMessage: 'Join' },
  connecting: {
    id: 'ostrelJoin.connecting',
    defaultMessage: 'Getting your community access. Your account is already created.',
  },
  ready: { id: 'ostrelJoin.ready', defaultMessage: 'Join OSTREL with your current account.' },
  loading: { id: 'ostrelJoin.loading', defaultMessage: 'Connecting' },
  unconfigured: {
    id: 'ostrelJoin.unconfigured',
    defaultMessage:
      'Joining OSTREL is temporarily unavailable. Your account and saved key are safe. Please try again later.',
  },
  failed: {
    id: 'ostrelJoin.failed',
    defaultMessage: "Couldn't join OSTREL. Check your connection and try again.",
  },
});

export interface OstrelJoinProps {
  readonly communityId: string;
  /** Joins at once. Who has left the community before is asked first. */
  readonly automatic: boolean;
}

/** Takes the signed-in account into the community of this deployment. The page around it then shows the community. */
export function OstrelJoin({ automatic, communityId }: OstrelJoinProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { join } = useCreateAndJoin();
  const [attempt, setAttempt] = useState(0);
  const invite = parseInviteLink(CONFIGURED_INVITE_URL ?? '');
  const isWanted = user !== undefined && (automatic || attempt > 0);
  // One attempt joins once, however often the page is drawn.
  const { error, isFetching } = useQuery({
    queryKey: flagshipJoinKey(user?.pubkey, communityId, attempt),
    queryFn: () => join({ invite: invite!, expectedCommunityId: communityId }),
    enabled: isWanted && invite !== undefined,
    retry: false,
    staleTime: Infinity,
    gcTime: 0,
    refetchOnReconnect: false,
  });

  useUncoverPage(!isFetching);

  const failure = !isWanted
    ? undefined
    : !invite
      ? formatMessage(MESSAGES.unconfigured)
      : error && (error.message || formatMessage(MESSAGES.failed));
  return (
    <ThresholdPage title={formatMessage(isWanted && !failure ? MESSAGES.title : MESSAGES.joinTitle)}>
      {failure ? (
        <p role="alert" className="text-balance">
          {failure}
        </p>
      ) : (
        <p role="status" className="text-balance text-muted-foreground">
          {formatMessage(isFetching ? MESSAGES.connecting : MESSAGES.ready)}
        </p>
      )}
      {isFetching ? (
        <Spinner role="img" aria-hidden={false} aria-label={formatMessage(MESSAGES.loading)} className="mt-8 size-6" />
      ) : (
        <div className="mt-8 grid w-full gap-2.5">
          <Button variant="primary" size="large" onClick={() => setAttempt(attempt + 1)}>
            {formatMessage(isWanted ? COMMON_MESSAGES.retry : MESSAGES.join)}
          </Button>
          <OtherAccountButton />
        </div>
      )}
    </ThresholdPage>
  );
}
