import { Suspense, useEffect, useState } from 'react';
import { getPendingSignupInvitation } from '#src/shell/routes/signup-invitation.ts';
import { LandingScreen } from './landing-screen.tsx';
import { PAGES } from './pages.ts';

const PRELOAD_DELAY_MS = 2_000;

export interface SignedOutScreenProps {
  /** The account exists already, only its profile is missing. */
  readonly resumeSignup?: boolean;
}

/** For who is not signed in: the landing page with the login dialog, or the way to a new account. */
export function SignedOutScreen({ resumeSignup = false }: SignedOutScreenProps) {
  const [isSigningUp, setIsSigningUp] = useState(() => getPendingSignupInvitation() !== undefined);
  /** Once opened it stays, so that it can leave the screen as it came. */
  const [login, setLogin] = useState<'never' | 'open' | 'closed'>('never');
  useEffect(() => {
    const timer = setTimeout(() => {
      PAGES.LoginDialog.preload();
      PAGES.SignupWizard.preload();
    }, PRELOAD_DELAY_MS);
    return () => clearTimeout(timer);
  }, []);

  const signUp = () => {
    setLogin((current) => (current === 'open' ? 'closed' : current));
    setIsSigningUp(true);
  };
  const closeLogin = () => setLogin('closed');

  if (isSigningUp || resumeSignup) {
    return (
      <Suspense>
        <PAGES.SignupWizard onExit={() => setIsSigningUp(false)} />
      </Suspense>
    );
  }
  return (
    <>
      <main className="relative isolate flex h-dvh overflow-y-auto bg-background">
        <LandingScreen onJoin={() => setLogin('open')} onApply={signUp} />
      </main>
      {login !== 'never' && (
        <Suspense>
          <PAGES.LoginDialog
            isOpen={login === 'open'}
            onClose={closeLogin}
            onLogin={closeLogin}
            onSignupClick={signUp}
          />
        </Suspense>
      )}
    </>
  );
}
