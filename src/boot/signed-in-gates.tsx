'use no memo';

import { Suspense, useEffect } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { lazyPart, type LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';

const VARIANTS = {
  core: lazyPart('following', async () => (await import('./account-services.tsx')).SignedInServices),
  push: lazyPart('following', async () => (await import('./account-services.tsx')).SignedInPushServices),
  router: lazyPart('following', async () => (await import('./account-services.tsx')).SignedInRouterServices),
} satisfies Record<string, LazyPart<object>>;

/**
 * Runs the services of the signed-in account once the first content is shown, and stops them when the account logs out.
 */
export function SignedInServicesGate({ variant }: { readonly variant: keyof typeof VARIANTS }) {
  const { user } = useCurrentUser();
  const isSettled = useBootSettled();
  const Services = VARIANTS[variant];
  const isSignedIn = user !== undefined;
  useEffect(() => {
    if (isSignedIn) Services.preload();
  }, [Services, isSignedIn]);
  return (
    user &&
    isSettled && (
      <Suspense>
        <Services />
      </Suspense>
    )
  );
}
