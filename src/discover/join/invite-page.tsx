import { useQuery } from '@tanstack/react-query';
import { MailX } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { isConfiguredCommunity } from '#src/core/config/build-config.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap, type MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useSwipeRailLayout } from '#src/shell/gestures/use-swipe-rail-layout.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { Link, Navigate, useLocation, useNavigate, usePageId } from '#src/shell/routes/router.tsx';
import { setSignupInProgress, useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import {
  BannedFromCommunityError,
  BlockedCommunityError,
  DissolvedCommunityError,
  InviteNotFoundError,
  isTerminalJoinError,
  UnvouchedRootError,
} from '#src/community/admin/join/join-errors.ts';
import type { InvitePreview } from '#src/community/admin/join/preview-invite.ts';
import { invitePreviewKey, useCreateAndJoin } from '#src/community/admin/join/use-create-and-join.ts';
import { InviteError } from '#src/community/protocol/invites/invite-error.ts';
import { parseInviteParts } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { SignupTerms } from '#src/onboarding/pages/signup-terms.tsx';
import { useAcceptedInvite } from './accepted-invite.ts';
import { CommunityBlocked } from './community-blocked.tsx';
import { InviteDetail } from './invite-detail.tsx';
import { JoinButton } from './join-button.tsx';
import { NoticePage } from './notice-page.tsx';

const MESSAGES = messageDescriptorMap({
  missingSecret: {
    id: 'invitePage.error.missingSecret',
    defaultMessage: 'This invite link is missing its secret. Ask for a fresh link.',
  },
  malformed: {
    id: 'invitePage.error.malformed',
    defaultMessage: 'This invite link is malformed or from a newer client.',
  },
  revoked: { id: 'invitePage.error.revoked', defaultMessage: 'this invite link has been revoked' },
  expired: { id: 'invitePage.error.expired', defaultMessage: 'this invite link has expired' },
  loadFailed: { id: 'invitePage.error.loadFailed', defaultMessage: "Couldn't load that invite link." },
  joinFailed: { id: 'invitePage.error.joinFailed', defaultMessage: "Couldn't join with that invite link." },
  bannedTitle: { id: 'invitePage.bannedTitle', defaultMessage: 'You’re banned' },
  dissolvedTitle: { id: 'invitePage.dissolvedTitle', defaultMessage: 'Community dissolved' },
  failedTitle: { id: 'invitePage.failedTitle', defaultMessage: 'Invite link didn’t work' },
  unopenedTitle: { id: 'invitePage.unopenedTitle', defaultMessage: 'Couldn’t open the invite' },
  unvouchedTitle: { id: 'invitePage.unvouchedTitle', defaultMessage: 'Who made this link?' },
  joinAnyway: { id: 'invitePage.joinAnyway', defaultMessage: 'I trust them, join' },
  hiddenTitle: { id: 'invitePage.hiddenTitle', defaultMessage: 'Invite not found yet' },
  hiddenText: {
    id: 'invitePage.hiddenText',
    defaultMessage:
      'The relays in this link have not been told who you are, and none in your own network was asked. If you trust whoever sent it, look there too.',
  },
  lookCloser: { id: 'invitePage.lookCloser', defaultMessage: 'Look there too' },
  backToBase: { id: 'invitePage.backToBase', defaultMessage: 'Back to base' },
  createAccount: { id: 'invitePage.createAccount', defaultMessage: 'Create account and join' },
  signInToAccept: { id: 'invitePage.signInToAccept', defaultMessage: 'Sign in to accept' },
  joined: { id: 'invitePage.joined', defaultMessage: 'Joined' },
  opening: { id: 'invitePage.opening', defaultMessage: 'Opening the invite…' },
});

/** The page of an invite link. The part after the "#" is the link's secret and never reaches a server. */
export function InvitePage() {
  const naddr = usePageId();
  const secret = useLocation().hash.slice(1).trim();
  const { user } = useCurrentUser();
  const swipes = useSwipeRailLayout();
  const invite = secret ? parseInviteParts(naddr, secret) : undefined;
  return (
    <>
      {swipes && user && <RailSlot />}
      <main className="flex h-full min-w-0 flex-1 flex-col overflow-y-auto bg-background pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]">
        {invite ? (
          <OpenedInvite key={naddr + secret} invite={invite} secret={secret} />
        ) : (
          <FailedInvite text={secret ? MESSAGES.malformed : MESSAGES.missingSecret} />
        )}
      </main>
    </>
  );
}

function OpenedInvite({ invite, secret }: { readonly invite: ParsedInviteLink; readonly secret: string }) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const { isJoining, join, preview } = useCreateAndJoin();
  const [isTrusted, setIsTrusted] = useState(false);
  const isSigningUp = useIsSigningUp(user?.pubkey);
  const [isAccepted, rememberAnswer] = useAcceptedInvite(invite.naddr);
  const [joinFailure, setJoinFailure] = useState<{ readonly error: unknown }>();
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: invitePreviewKey(invite.naddr, secret, isTrusted),
    queryFn: () => preview({ invite, isTrusted }),
    networkMode: 'always',
    retry: false,
    staleTime: Infinity,
    gcTime: 0,
  });

  const accept = async ({ bundle }: InvitePreview, trustsMaker = false) => {
    try {
      const { name } = await join({ invite, bundle, isTrusted: trustsMaker });
      toast({ title: formatMessage(MESSAGES.joined), description: name });
      await navigate(MAIN_CHAT_ROUTE, { replace: true });
    } catch (reason) {
      setJoinFailure({ error: reason });
    }
  };

  useUncoverPage(joinFailure !== undefined || error !== null || (data !== undefined && !isAccepted));
  const acceptNow = useEffectEvent(accept);
  const isReady = isAccepted && user !== undefined && !isSigningUp;
  useEffect(() => {
    if (!isReady || !data || !isConfiguredCommunity(data.communityId)) return undefined;
    const timer = setTimeout(() => void acceptNow(data));
    return () => clearTimeout(timer);
  }, [data, isReady]);

  if (data && !isConfiguredCommunity(data.communityId)) return <Navigate to="/" replace />;
  if (joinFailure) {
    const acceptAgain = () => {
      setJoinFailure(undefined);
      if (data) void accept(data, joinFailure.error instanceof UnvouchedRootError);
    };
    return <FailedInvite error={joinFailure.error} text={MESSAGES.joinFailed} onRetry={acceptAgain} />;
  }
  if (error instanceof InviteNotFoundError && !isTrusted) return <HiddenInvite onTrust={() => setIsTrusted(true)} />;
  if (error) {
    return (
      <FailedInvite error={error} text={MESSAGES.loadFailed} isRetrying={isFetching} onRetry={() => void refetch()} />
    );
  }
  // Users who have already accepted are just waiting for the chat.
  if (!data || (user && isAccepted)) {
    return (
      <p role="status" className="m-auto flex items-center gap-2 p-6 text-muted-foreground">
        <Spinner />
        {formatMessage(MESSAGES.opening)}
      </p>
    );
  }
  const signUp = () => {
    rememberAnswer();
    setSignupInProgress(true);
  };
  const signIn = (
    <>
      <div className="cut grid bg-background" onClickCapture={rememberAnswer}>
        <JoinButton variant="secondary" size="large">
          {formatMessage(MESSAGES.signInToAccept)}
        </JoinButton>
      </div>
      <Button variant="primary" size="large" onClick={signUp}>
        {formatMessage(MESSAGES.createAccount)}
      </Button>
    </>
  );
  return (
    <InviteDetail
      bundle={data.bundle}
      communityId={data.communityId}
      name={data.name}
      accepting={isJoining || isReady}
      onAccept={() => void accept(data)}
      onDecline={() => void navigate('/')}
      signInSlot={user ? undefined : signIn}
      note={!user && <SignupTerms />}
    />
  );
}

/** The link's relays may show the invite only to users they know, or may be in the user's own network. */
function HiddenInvite({ onTrust }: { readonly onTrust: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <NoticePage icon={<MailX />} title={formatMessage(MESSAGES.hiddenTitle)} text={formatMessage(MESSAGES.hiddenText)}>
      <div className="flex flex-wrap justify-center gap-2.5">
        <Link to="/" className={buttonClass()}>
          {formatMessage(MESSAGES.backToBase)}
        </Link>
        <Button variant="primary" onClick={onTrust}>
          {formatMessage(MESSAGES.lookCloser)}
        </Button>
      </div>
    </NoticePage>
  );
}

interface FailedInviteProps {
  readonly error?: unknown;
  /** For errors without a text of their own. */
  readonly text: MessageDescriptor;
  /** Given if another attempt may succeed. */
  readonly onRetry?: () => void;
  readonly isRetrying?: boolean;
}

function FailedInvite({ error, isRetrying = false, onRetry, text }: FailedInviteProps) {
  const { formatMessage } = useAppIntl();
  const errorText = () => {
    const code = error instanceof InviteError ? error.code : undefined;
    if (code === 'revoked' || code === 'expired') return formatMessage(MESSAGES[code]);
    return error instanceof Error ? error.message : undefined;
  };
  if (error instanceof BlockedCommunityError) return <CommunityBlocked />;
  const isBanned = error instanceof BannedFromCommunityError;
  const isDissolved = error instanceof DissolvedCommunityError;
  const isQuestion = error instanceof UnvouchedRootError;
  const mayRetry = onRetry !== undefined && !isTerminalJoinError(error);
  const finalTitle = isBanned ? MESSAGES.bannedTitle : isDissolved ? MESSAGES.dissolvedTitle : MESSAGES.failedTitle;
  const title = isQuestion ? MESSAGES.unvouchedTitle : mayRetry ? MESSAGES.unopenedTitle : finalTitle;
  return (
    <NoticePage icon={<MailX />} title={formatMessage(title)} text={errorText() ?? formatMessage(text)}>
      <div className="flex flex-wrap justify-center gap-2.5">
        <Link to="/" className={buttonClass()}>
          {formatMessage(MESSAGES.backToBase)}
        </Link>
        {mayRetry && (
          <Button variant={isQuestion ? 'secondary' : 'primary'} busy={isRetrying} onClick={onRetry}>
            {formatMessage(isQuestion ? MESSAGES.joinAnyway : COMMON_MESSAGES.retry)}
          </Button>
        )}
      </div>
    </NoticePage>
  );
}
