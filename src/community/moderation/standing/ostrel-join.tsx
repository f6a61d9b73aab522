import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useCoverPage, useUncoverPage } from '#src/core/sync/page-cover.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CONFIGURED_INVITE_URL } from '#src/shell/routes/deployment-links.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { BannedFromCommunityError } from '#src/community/admin/join/join-errors.ts';
import { useCreateAndJoin } from '#src/community/admin/join/use-create-and-join.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import { OtherAccounts } from './other-accounts.tsx';
import { ThresholdPage } from './threshold-page.tsx';

/** One attempt of an account to join this deployment's community. */
const flagshipJoinKey = (pubkey: Pubkey | undefined, communityId: string, attempt: number) =>
  ['flagship-join', pubkey, communityId, attempt] as const;

const MESSAGES = messageDescriptorMap({
  title: { id: 'ostrelJoin.title', defaultMessage: 'Joining OSTREL' },
  joinTitle: { id: 'ostrelJoin.joinTitle', defaultMessage: 'Join OSTREL' },
  banned: { id: 'formerMember.banned', defaultMessage: 'You are banned' },
  connecting: {
    id: 'ostrelJoin.connecting',
    defaultMessage: 'Getting your community access. Your account is already created.',
  },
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

/** Adds the signed-in account to this deployment's community, which is then shown by the surrounding page. */
export function OstrelJoin({ communityId }: { readonly communityId: string }) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const { join } = useCreateAndJoin();
  const [attempt, setAttempt] = useState(0);
  const invite = parseInviteLink(CONFIGURED_INVITE_URL ?? '');
  // A query, so that each attempt joins only once, regardless of renders.
  const { error, isFetching } = useQuery({
    queryKey: flagshipJoinKey(user?.pubkey, communityId, attempt),
    queryFn: () => join({ invite: invite!, expectedCommunityId: communityId }),
    enabled: user !== undefined && invite !== undefined,
    retry: false,
    staleTime: Infinity,
    gcTime: 0,
    refetchOnReconnect: false,
  });

  // Relays may limit requests, and the services would use up what joining needs.
  useCoverPage(isFetching);
  useUncoverPage(!isFetching);

  // An expired link can only be fixed in the settings.
  const isUnavailable = !invite || error instanceof InviteError;
  const failure = isUnavailable
    ? formatMessage(MESSAGES.unconfigured)
    : error && (error.message || formatMessage(MESSAGES.failed));
  const isBanned = error instanceof BannedFromCommunityError;
  const title = isBanned ? MESSAGES.banned : failure ? MESSAGES.joinTitle : MESSAGES.title;
  return (
    <ThresholdPage title={formatMessage(title)}>
      {failure ? (
        <p role="alert" className="text-balance">
          {failure}
        </p>
      ) : (
        <p role="status" className="text-balance text-muted-foreground">
          {formatMessage(MESSAGES.connecting)}
        </p>
      )}
      {isFetching ? (
        <Spinner role="img" aria-hidden={false} aria-label={formatMessage(MESSAGES.loading)} className="mt-8 size-6" />
      ) : (
        <div className="mt-8 grid w-full gap-2.5">
          <Button variant={isBanned ? 'secondary' : 'primary'} size="large" onClick={() => setAttempt(attempt + 1)}>
            {formatMessage(COMMON_MESSAGES.retry)}
          </Button>
          <OtherAccounts />
        </div>
      )}
    </ThresholdPage>
  );
}
