'use no memo';

import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { PAGES } from './pages.ts';

/** Lets the user finish creating an account on any page, which stays open beneath. */
export const SignupOverPage = () =>
  useIsSigningUp(useCurrentUser().user?.pubkey) && (
    <Suspense>
      <PAGES.SignupDialog />
    </Suspense>
  );
