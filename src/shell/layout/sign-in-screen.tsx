import { Suspense } from 'react';
import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { PAGES } from './pages.ts';
import type { SignInScreenProps } from '#src/shell/ui/inputs/sign-in-button.tsx';

const beginSignup = () => setSignupInProgress(true);

/** What any page can open for somebody who has to sign in first. */
const SignInScreen = ({ isOpen, onClose }: SignInScreenProps) => (
  <MountWhenOpened open={isOpen}>
    <Suspense>
      <PAGES.LoginDialog isOpen={isOpen} onClose={onClose} onLogin={onClose} onSignupClick={beginSignup} />
    </Suspense>
  </MountWhenOpened>
);

export const drawSignInScreen = (props: SignInScreenProps) => <SignInScreen {...props} />;
