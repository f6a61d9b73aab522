import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { Navigate } from '#src/shell/routes/router.tsx';
import { useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { OstrelJoin, type OstrelJoinProps } from './ostrel-join.tsx';
import { OtherAccountButton } from './other-account-button.tsx';
import { ThresholdPage } from './threshold-page.tsx';

/** What a signed-in person sees of this deployment's community before being a member. */
export function FlagshipJoinGate(props: OstrelJoinProps) {
  const { user } = useCurrentUser();
  if (useSignupProfilePending(user?.pubkey)) return <Navigate to="/" replace />;
  return CONFIGURED_APPLY_ADDRESS ? <ApplicationNeeded /> : <OstrelJoin {...props} />;
}

const MESSAGES = messageDescriptorMap({
  title: { id: 'flagshipJoinGate.applicationNeeded', defaultMessage: 'Members join by application' },
  text: {
    id: 'flagshipJoinGate.applicationElsewhere',
    defaultMessage:
      'This version can’t send one yet. Your account is safe, and somebody inside can send you an invite link.',
  },
});

function ApplicationNeeded() {
  const { formatMessage } = useAppIntl();
  return (
    <ThresholdPage title={formatMessage(MESSAGES.title)}>
      <p className="mb-8 text-balance text-muted-foreground">{formatMessage(MESSAGES.text)}</p>
      <OtherAccountButton />
    </ThresholdPage>
  );
}
