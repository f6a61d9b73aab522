'use no memo';

import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import type { SignInScreenProps } from '#src/shell/ui/inputs/sign-in-button.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { AwaitedWindow } from '#src/shell/ui/parts/awaited-window.tsx';
import { PAGES } from './pages.ts';

const beginSignup = () => setSignupInProgress(true);

/** Can be opened from any page that requires signing in. */
const SignInScreen = ({ onClose }: Pick<SignInScreenProps, 'onClose'>) => (
  <AskedPart place={<AwaitedWindow />} onFailure={onClose}>
    <PAGES.LoginDialog isOpen onClose={onClose} onLogin={onClose} onSignupClick={beginSignup} />
  </AskedPart>
);

export const drawSignInScreen = ({ isOpen, onClose }: SignInScreenProps) =>
  isOpen && <SignInScreen onClose={onClose} />;
