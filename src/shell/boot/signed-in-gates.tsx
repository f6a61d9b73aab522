import { Suspense } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { lazyPart, type LazyPart } from '#src/shell/ui/lazy-part.tsx';

const loadServices = () => import('./account-services.tsx');

const VARIANTS = {
  core: lazyPart(async () => (await loadServices()).SignedInServices),
  push: lazyPart(async () => (await loadServices()).SignedInPushServices),
  router: lazyPart(async () => (await loadServices()).SignedInRouterServices),
} satisfies Record<string, LazyPart<object>>;

/** Before anybody is known to be signed in, but likely. */
export const preloadAccountServices = (): void => VARIANTS.core.preload();

/** Runs the services of the signed-in account, and ends them when it is gone. */
export function SignedInServicesGate({ variant }: { readonly variant: keyof typeof VARIANTS }) {
  const { user } = useCurrentUser();
  const Services = VARIANTS[variant];
  return (
    user && (
      <Suspense>
        <Services />
      </Suspense>
    )
  );
}
