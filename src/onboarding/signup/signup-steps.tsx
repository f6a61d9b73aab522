import { useContext, useEffect, useEffectEvent, useRef, useState, type ReactNode } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { needsTermsAcceptance } from '#src/core/config/platform.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useCoverPage } from '#src/core/sync/page-cover.ts';
import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import { clearSignupProfilePending, useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { useExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { WizardShell } from '#src/shell/ui/panes/wizard-shell.tsx';
import { TermsGate } from '../pages/terms-gate.tsx';
import { createAccount, makeFreshKey } from './create-account.ts';
import { CreatingStep } from './creating-step.tsx';
import { forgetProfileDraft } from './profile-draft.ts';
import { ProfileStep } from './profile-step.tsx';
import { publishSignup } from './publish-signup.ts';
import { signupRelaySet } from './signup-relays.ts';

export interface SignupStepsProps {
  /** The account's home relays. By default, those of the app's settings. */
  readonly homeRelays?: readonly string[] | undefined;
  readonly zClassName?: string;
  /** Called when the user leaves before the account exists. */
  readonly onExit: () => void;
  readonly onFinish: () => void;
}

/**
 * Creates an account, then its profile. The progress is stored on the device, so that these steps continue after a
 * reload, and in any other tab.
 */
export function SignupSteps({ homeRelays, zClassName, onExit, onFinish }: SignupStepsProps) {
  const { user } = useContext(CurrentUserContext);
  const isProfilePending = useSignupProfilePending(user?.pubkey);
  useCoverPage(isProfilePending);
  const [mustAccept, setMustAccept] = useState(needsTermsAcceptance);
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const settings = useAppContext();
  const profile = useRef<NostrEvent>(undefined);
  // Adding an account makes the current one exit, which has its own screen.
  const isLeaving = useExitLog() !== undefined;
  if (isLeaving) return null;

  const shell = { index: 0, total: 0, ...(zClassName && { zClassName }) };
  if (user && isProfilePending) {
    const finish = async () => {
      const config = settings.getConfig();
      const relays = signupRelaySet(config.appRelays, config);
      await publishSignup({ nostr, eventStore, user }, settings, relays, profile.current).catch((error: unknown) =>
        console.error('The lists of the new account were not published:', error),
      );
      forgetProfileDraft(user.pubkey);
      clearSignupProfilePending(user.pubkey);
      onFinish();
    };
    return (
      <WizardShell {...shell} stepKey="profile" onClose={() => void finish()}>
        <ProfileStep
          expectedPubkey={user.pubkey}
          onPublished={(event) => (profile.current = event)}
          onFinish={() => void finish()}
        />
      </WizardShell>
    );
  }
  if (mustAccept) {
    return (
      <WizardShell {...shell} stepKey="terms" onClose={onExit}>
        <TermsGate onAccepted={() => setMustAccept(false)} />
      </WizardShell>
    );
  }
  return (
    <Creation homeRelays={homeRelays} onExit={onExit}>
      {(step, onClose) => (
        <WizardShell {...shell} stepKey="create" onClose={onClose}>
          {step}
        </WizardShell>
      )}
    </Creation>
  );
}

interface CreationProps extends Pick<SignupStepsProps, 'homeRelays' | 'onExit'> {
  /** `onClose` is given only after an error. */
  readonly children: (step: ReactNode, onClose: (() => void) | undefined) => ReactNode;
}

/** Creates only one account, even after several attempts. */
function Creation({ homeRelays, onExit, children }: CreationProps) {
  const { getConfig } = useAppContext();
  const [key] = useState(makeFreshKey);
  const [hasFailed, setHasFailed] = useState(false);
  const isRunning = useRef(false);
  const create = async () => {
    if (isRunning.current) return;
    isRunning.current = true;
    setSignupInProgress(true);
    try {
      const { home } = signupRelaySet(homeRelays ?? getConfig().appRelays, getConfig());
      await createAccount(key, home);
      setSignupInProgress(false); // From now on, the missing profile marks the progress.
    } catch (error) {
      console.error('The new account could not be kept:', error);
      setHasFailed(true);
    }
    isRunning.current = false;
  };
  const begin = useEffectEvent(create);
  const retry = () => {
    setHasFailed(false);
    void create();
  };
  useEffect(() => {
    const timer = setTimeout(() => void begin());
    return () => clearTimeout(timer);
  }, []);
  return children(<CreatingStep failed={hasFailed} onRetry={retry} />, hasFailed ? onExit : undefined);
}
