'use no memo';

import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { PAGES } from './pages.ts';

/** Wherever a new account has been begun, it is finished; the page then goes on beneath. */
export const SignupOverPage = () =>
  useIsSigningUp(useCurrentUser().user?.pubkey) && (
    <Suspense>
      <PAGES.SignupDialog />
    </Suspense>
  );
