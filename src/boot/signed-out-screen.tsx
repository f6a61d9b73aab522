import { Suspense, useEffect, useState } from 'react';
import { CONFIGURED_APPLY_ADDRESS } from '#src/shell/routes/deployment-links.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { AwaitedWindow } from '#src/shell/ui/parts/awaited-window.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ToasterView } from '#src/shell/ui/toasts/toaster.tsx';
import { getPendingSignupInvitation } from '#src/shell/routes/signup-invitation.ts';
import { LandingScreen } from './landing-screen.tsx';
import { PAGES } from '#src/layout/pages.ts';

const LandingRules = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/settings/apply/landing-rules.tsx')).LandingRules,
);

/** They may come late, and not at all. */
const Rules = () => (
  <Suspense>
    <LandingRules />
  </Suspense>
);

const PRELOAD_DELAY_MS = 2_000;

/** With these an account that is new to the device asks for its relays and its communities. */
const loadFirstQuestions = () =>
  Promise.all([
    import('#src/onboarding/firstrun/restore-relay-list.ts'),
    import('#src/community/sync/list/sync-community-list.ts'),
  ]);

export interface SignedOutScreenProps {
  /** The account exists already, only its profile is missing. */
  readonly resumeSignup?: boolean;
}

/** For who is not signed in: the landing page with the login dialog, or the way to a new account. */
export function SignedOutScreen({ resumeSignup = false }: SignedOutScreenProps) {
  const [isSigningUp, setIsSigningUp] = useState(() => getPendingSignupInvitation() !== undefined);
  const [isLoggingIn, setIsLoggingIn] = useState(false);
  // It may be the one to say that nothing else can be loaded.
  useEffect(() => ToasterView.preload(), []);
  useEffect(() => {
    const timer = setTimeout(() => {
      PAGES.LoginDialog.preload();
      PAGES.SignupWizard.preload();
    }, PRELOAD_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const logIn = () => {
    setIsLoggingIn(true);
    PAGES.TavrinePage.preload(); // The login leads there.
    loadFirstQuestions().catch(() => {}); // Whoever asks meets the failure again.
  };
  const signUp = () => {
    setIsLoggingIn(false);
    setIsSigningUp(true);
  };
  const closeLogin = () => setIsLoggingIn(false);

  if (isSigningUp || resumeSignup) {
    return (
      <Suspense fallback={<AwaitedWindow />}>
        <PAGES.SignupWizard onExit={() => setIsSigningUp(false)} />
      </Suspense>
    );
  }
  return (
    <>
      <main className="relative isolate flex h-dvh overflow-y-auto bg-background">
        <LandingScreen onJoin={logIn} onApply={signUp} rules={CONFIGURED_APPLY_ADDRESS && <Rules />} />
      </main>
      {isLoggingIn && (
        <AskedPart place={<AwaitedWindow />} onFailure={closeLogin}>
          <PAGES.LoginDialog isOpen onClose={closeLogin} onLogin={closeLogin} onSignupClick={signUp} />
        </AskedPart>
      )}
    </>
  );
}
