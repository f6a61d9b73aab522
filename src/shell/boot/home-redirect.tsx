'use no memo';

import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { useOnline } from '#src/shell/routes/online.ts';
import { routeStateOf } from '#src/shell/routes/overlays.ts';
import { Navigate, useLocation } from '#src/shell/routes/router.tsx';
import { useSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import { useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { BlankSplash, BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { planHome } from './plan-home.ts';

export const SignedOutScreen = lazyPart(
  'sign-in',
  async () => (await import('./signed-out-screen.tsx')).SignedOutScreen,
);

/** What "/" shows, or where it leads. */
export function HomeRedirect() {
  const { user } = useCurrentUser();
  const { homeSkipped, wanted } = routeStateOf(useLocation());
  const dmsDisabled = useSetting('dmsDisabled');
  const isProfilePending = useSignupProfilePending(user?.pubkey);
  const isSigningUp = useSignupInProgress() || isProfilePending;
  const isOnline = useOnline();

  const mainChat = CONFIGURED_COMMUNITY_ID && MAIN_CHAT_ROUTE;
  const isSignedIn = user !== undefined;
  const plan = planHome({ mainChat, isSignedIn, isSigningUp, isOnline, dmsDisabled, homeSkipped, wanted });
  if ('to' in plan) return <Navigate replace {...plan} />;
  if (plan.show === 'splash') return <BootSplash />;
  if (plan.show === 'blank') return <BlankSplash />;
  return (
    <Suspense fallback={<BlankSplash />}>
      <SignedOutScreen resumeSignup={isProfilePending} />
    </Suspense>
  );
}
