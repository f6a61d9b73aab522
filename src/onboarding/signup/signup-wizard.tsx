import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import {
  clearPendingSignupInvitation,
  getPendingSignupInvitation,
  type SignupInvitation,
} from '#src/shell/routes/signup-invitation.ts';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { WizardShell, WizardStep } from '#src/shell/ui/panes/wizard-shell.tsx';
import { SignupTerms } from '../pages/signup-terms.tsx';
import { SignupSteps } from './signup-steps.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'signupWizard.join.title', defaultMessage: 'join {name}' },
  body: {
    id: 'signupWizard.join.body',
    defaultMessage:
      "You've been invited to create a new OSTREL account hosted on {count, plural, one {this relay} other {these relays}}. Your account's data will live here so it's ready wherever you sign in. You can change this later in Settings.",
  },
  create: { id: 'signupWizard.join.create', defaultMessage: 'Create my account' },
  notNow: { id: 'signupWizard.join.notNow', defaultMessage: 'Not now' },
});

export interface SignupWizardProps {
  /** Returns to the landing page. */
  readonly onExit: () => void;
}

/** Creates an account in place of the landing page. If there is an invitation, the account uses its relays. */
export function SignupWizard({ onExit }: SignupWizardProps) {
  const navigate = useNavigate();
  const { state } = useLocation();
  const isSignedIn = useCurrentUser().user !== undefined;
  const [invitation] = useState(() => (isSignedIn ? undefined : getPendingSignupInvitation()));
  const [isTaken, setIsTaken] = useState(false);
  const leave = () => {
    clearPendingSignupInvitation();
    setSignupInProgress(false);
    onExit();
  };
  const take = () => {
    clearPendingSignupInvitation();
    setIsTaken(true);
  };
  if (invitation && !isTaken) return <JoinStep invitation={invitation} onTake={take} onLeave={leave} />;
  return (
    <SignupSteps
      homeRelays={invitation?.relays}
      onExit={leave}
      onFinish={() => {
        onExit();
        void navigate('/', { replace: true, state });
      }}
    />
  );
}

interface JoinStepProps {
  readonly invitation: SignupInvitation;
  readonly onTake: () => void;
  readonly onLeave: () => void;
}

function JoinStep({ invitation: { name, relays }, onTake, onLeave }: JoinStepProps) {
  const { formatMessage } = useAppIntl();
  const hosts = relays.map((url) => url.replace(/^wss?:\/\//, '').replace(/\/+$/, ''));
  return (
    <WizardShell index={0} total={0} stepKey="join" onClose={onLeave}>
      <WizardStep
        glyph={<SarvikCrest size={96} />}
        title={formatMessage(MESSAGES.title, { name: name ?? hosts[0] })}
        description={formatMessage(MESSAGES.body, { count: relays.length })}
      >
        <ul className="frame p-3 text-center font-mono text-sm break-all">
          {hosts.map((host) => (
            <li key={host}>{host}</li>
          ))}
        </ul>
        <Button variant="primary" size="large" onClick={onTake}>
          {formatMessage(MESSAGES.create)}
        </Button>
        <Button variant="ghost" onClick={onLeave}>
          {formatMessage(MESSAGES.notNow)}
        </Button>
        <SignupTerms />
      </WizardStep>
    </WizardShell>
  );
}
