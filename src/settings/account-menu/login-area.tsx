'use no memo';

import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { setSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import type { AccountAreaProps } from '#src/shell/ui/panes/account-area.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { AwaitedWindow } from '#src/shell/ui/parts/awaited-window.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { AccountSwitcher } from './account-switcher.tsx';

const LoginScreen = lazyPart(
  'elsewhere',
  async () => (await import('#src/onboarding/signin/login-screen.tsx')).LoginScreen,
);

const LOG_IN = { id: 'loginArea.logIn', defaultMessage: 'Log in' };
const SIGN_UP = { id: 'loginArea.signUp', defaultMessage: 'Sign up' };

const signUp = () => setSignupInProgress(true);

/** The account at the bottom of the navigation. When signed out, the buttons to log in and sign up. */
export function LoginArea({ className }: AccountAreaProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const [isLoggingIn, setIsLoggingIn] = useState(false);
  const open = () => setIsLoggingIn(true);
  const close = () => setIsLoggingIn(false);
  return (
    <div className={className} {...wayTo(LoginScreen)}>
      {user ? (
        <AccountSwitcher onAddAccountClick={open} />
      ) : (
        <div className="grid gap-2">
          <Button variant="primary" onClick={open}>
            {formatMessage(LOG_IN)}
          </Button>
          <Button variant="outline" onClick={signUp}>
            {formatMessage(SIGN_UP)}
          </Button>
        </div>
      )}
      {isLoggingIn && (
        <AskedPart place={<AwaitedWindow />} onFailure={close}>
          <LoginScreen isOpen onClose={close} onLogin={close} onSignupClick={signUp} />
        </AskedPart>
      )}
    </div>
  );
}
