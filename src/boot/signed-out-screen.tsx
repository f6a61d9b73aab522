import { Suspense, useEffect, useState } from 'react';
import { hasLostLogin, LOGIN_LOST } from '#src/accounts/login/lost-logins.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { AwaitedWindow } from '#src/shell/ui/parts/awaited-window.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { getPendingSignupInvitation } from '#src/shell/routes/signup-invitation.ts';
import { LandingScreen } from './landing-screen.tsx';
import { PAGES } from '#src/layout/pages.ts';

const LandingRules = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/settings/apply/landing-rules.tsx')).LandingRules,
);

/** The rules are optional, so nothing waits for them. */
const Rules = () => (
  <Suspense>
    <LandingRules />
  </Suspense>
);

const PRELOAD_DELAY_MS = 2_000;

/** Code with which an account that is new on the device looks up its relays and communities. */
const loadFirstQuestions = () =>
  Promise.all([
    import('#src/onboarding/firstrun/restore-account.ts'),
    import('#src/community/sync/list/sync-community-list.ts'),
  ]);
const loadPreparation = () => import('#src/onboarding/firstrun/prepare-login.ts');

export interface SignedOutScreenProps {
  /** Whether the account already exists, and only its profile is missing. */
  readonly resumeSignup?: boolean;
}

/** For users who aren't signed in: the landing page with the login dialog, or the sign-up. */
export function SignedOutScreen({ resumeSignup = false }: SignedOutScreenProps) {
  const [isSigningUp, setIsSigningUp] = useState(() => getPendingSignupInvitation() !== undefined);
  const [isLoggingIn, setIsLoggingIn] = useState(false);
  const { nostr } = useNostr();
  const { formatMessage } = useAppIntl();
  // Shown on the screen itself, because offline the code for toasts may be missing too.
  const [problem, setProblem] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => {
      PAGES.LoginDialog.preload();
      PAGES.SignupWizard.preload();
    }, PRELOAD_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const logIn = () => {
    setProblem(undefined);
    setIsLoggingIn(true);
    void prepare();
  };
  /** Begins with what the login leads to, once its form is there. */
  const prepare = async () => {
    await PAGES.LoginDialog.whenLoaded();
    PAGES.TavrinePage.preload();
    try {
      const [{ prepareLogin }] = await Promise.all([loadPreparation(), loadFirstQuestions()]);
      prepareLogin(nostr);
    } catch {
      // Code that needs these modules loads them again.
    }
  };
  const signUp = () => {
    setProblem(undefined);
    setIsLoggingIn(false);
    setIsSigningUp(true);
  };
  const closeLogin = () => setIsLoggingIn(false);

  const leaveSignup = () => setIsSigningUp(false);

  if (resumeSignup) {
    return (
      <Suspense fallback={<AwaitedWindow />}>
        <PAGES.SignupWizard onExit={leaveSignup} />
      </Suspense>
    );
  }
  if (isSigningUp) {
    return (
      <AskedPart place={<AwaitedWindow />} announce={setProblem} onFailure={leaveSignup}>
        <PAGES.SignupWizard onExit={leaveSignup} />
      </AskedPart>
    );
  }
  return (
    <>
      <main className="relative isolate flex h-dvh overflow-y-auto bg-background">
        <LandingScreen
          onJoin={logIn}
          onApply={signUp}
          rules={CONFIGURED_APPLY_ADDRESS && <Rules />}
          problem={problem ?? (hasLostLogin() ? formatMessage(LOGIN_LOST) : undefined)}
        />
      </main>
      {isLoggingIn && (
        <AskedPart place={<AwaitedWindow />} announce={setProblem} onFailure={closeLogin}>
          <PAGES.LoginDialog isOpen onClose={closeLogin} onLogin={closeLogin} onSignupClick={signUp} />
        </AskedPart>
      )}
    </>
  );
}
