'use no memo';

import { Suspense, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { AccountAreaProps } from '#src/shell/ui/account-area.tsx';
import { Button } from '#src/shell/ui/button.tsx';
import { lazyPart, wayTo } from '#src/shell/ui/lazy-part.tsx';
import { MountWhenOpened } from '#src/shell/ui/mount-when-opened.tsx';
import { AccountSwitcher } from './account-switcher.tsx';

const LoginScreen = lazyPart(
  'elsewhere',
  async () => (await import('#src/onboarding/signin/login-screen.tsx')).LoginScreen,
);

const LOG_IN = { id: 'loginArea.logIn', defaultMessage: 'Log in' };

/** The account at the foot of the navigation; signed out, the way to one. */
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
        <Button variant="primary" className="w-full" onClick={open}>
          {formatMessage(LOG_IN)}
        </Button>
      )}
      <MountWhenOpened open={isLoggingIn}>
        <Suspense>
          <LoginScreen isOpen={isLoggingIn} onClose={close} onLogin={close} />
        </Suspense>
      </MountWhenOpened>
    </div>
  );
}
