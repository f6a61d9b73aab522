'use no memo';

import { useQueryClient } from '@tanstack/react-query';
import { Suspense, useEffect, useEffectEvent, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CONFIGURED_COMMUNITY_ID, HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import { hasMeshRadio, isMeshAvailable } from '#src/core/native/bluetooth-mesh.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { MAIN_CHAT_ROUTE } from '#src/shell/routes/home-route.ts';
import { useOnline } from '#src/shell/routes/online.ts';
import { routeStateOf } from '#src/shell/routes/overlays.ts';
import { Navigate, useLocation } from '#src/shell/routes/router.tsx';
import { useSignupInProgress } from '#src/shell/routes/signup-in-progress.ts';
import { useSignupProfilePending } from '#src/shell/routes/signup-profile-pending.ts';
import { BlankSplash, BootSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { takeLaunchPath } from './phone-requests.ts';
import { planHome, type HomeFacts } from './plan-home.ts';

export const SignedOutScreen = lazyPart(
  'sign-in',
  async () => (await import('./signed-out-screen.tsx')).SignedOutScreen,
);

const loadGroupPrefetch = lazyModule('elsewhere', () => import('#src/groups/following/launch-group-prefetch.ts'));

/** What "/" shows, or where it redirects. */
export function HomeRedirect() {
  const { user } = useCurrentUser();
  const { wanted } = routeStateOf(useLocation());
  const dmsDisabled = useSetting('dmsDisabled');
  const isProfilePending = useSignupProfilePending(user?.pubkey);
  const isSigningUp = useSignupInProgress() || isProfilePending;
  const isOnline = useOnline();
  const launch = useLaunch();
  const mesh = useMesh();

  const mainChat = CONFIGURED_COMMUNITY_ID && MAIN_CHAT_ROUTE;
  const isSignedIn = user !== undefined;
  const plan = planHome({
    mainChat,
    isSignedIn,
    isSigningUp,
    isOnline,
    dmsDisabled,
    wanted,
    launch,
    mesh,
  });
  if ('to' in plan) return <Navigate replace {...plan} />;
  if (plan.show === 'splash') return <BootSplash />;
  if (plan.show === 'blank') return <BlankSplash />;
  return (
    <Suspense fallback={<BlankSplash />}>
      <SignedOutScreen resumeSignup={isProfilePending} />
    </Suspense>
  );
}

/** Whether the device can reach people nearby without a network. */
function useMesh(): HomeFacts['mesh'] {
  const [mesh, setMesh] = useState<HomeFacts['mesh']>(hasMeshRadio() ? 'unknown' : undefined);
  useEffect(() => {
    if (hasMeshRadio()) void isMeshAvailable().then((isThere) => setMesh(isThere ? 'available' : undefined));
  }, []);
  return mesh;
}

/** The page that the phone was asked to open when it started the app. */
function useLaunch(): HomeFacts['launch'] {
  const [launch, setLaunch] = useState<HomeFacts['launch']>(isNativePlatform() ? 'unknown' : undefined);
  const self = useCurrentUser().user?.pubkey;
  const sources = { nostr: useNostr().nostr, queryClient: useQueryClient(), self };
  const open = useEffectEvent((route: string | undefined) => {
    setLaunch(route ? { route } : undefined);
    if (!route || !HAS_GROUP_PAGES) return;
    loadGroupPrefetch.ahead().then(
      ({ prefetchLaunchedGroup }) => prefetchLaunchedGroup(sources, route),
      () => {}, // The page loads the messages itself.
    );
  });
  useEffect(() => {
    if (isNativePlatform()) void takeLaunchPath().then((route) => open(route));
  }, []);
  return launch;
}
