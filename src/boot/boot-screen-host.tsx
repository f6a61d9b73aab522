'use no memo';

import { useQuery } from '@tanstack/react-query';
import { Suspense, useEffect, useLayoutEffect, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getBootActivePubkey } from '#src/core/config/active-account.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { ownRelayListKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { restartBoot } from '#src/core/sync/boot-settled.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { BootScreenProps } from '#src/onboarding/firstrun/boot-screen.tsx';
import { useFreshLogin } from '#src/onboarding/firstrun/fresh-login.ts';
import { BlankSplash } from '#src/shell/ui/status/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/parts/optional-part.tsx';
import { isHomeLikeRoute } from './home-like-route.ts';

const BootScreen = lazyPart(
  'sign-in',
  async () => (await import('#src/onboarding/firstrun/boot-screen.tsx')).BootScreen,
);
const loadRestoring = lazyModule('elsewhere', () => import('#src/onboarding/firstrun/restore-account.ts'));

/**
 * Finds the relays of an account that is new on this device. For the first account, the page is also covered until it
 * is ready; for further accounts, the page was reloaded anyway.
 */
export function BootScreenHost() {
  const { acknowledge, freshPubkey } = useFreshLogin();
  useEffect(() => {
    if (getBootActivePubkey() === null) BootScreen.preload(); // Must be ready as soon as the user signs in.
  }, []);
  const { nostr } = useNostr();
  const settings = useAppContext();
  const { user } = useCurrentUser();
  const pubkey = user?.pubkey;
  const { data: relays } = useQuery({
    queryKey: ownRelayListKey(pubkey ?? ''),
    queryFn: async () => (await loadRestoring()).restoreAccount(nostr, settings, user!),
    enabled: !!freshPubkey || (!!pubkey && settings.getConfig().relayMetadata.pubkey !== pubkey),
    retry: false,
    staleTime: Infinity,
    networkMode: 'always',
  });
  return (
    freshPubkey && (
      <FreshAccount key={freshPubkey} pubkey={freshPubkey} relayCount={relays?.length} onDone={acknowledge} />
    )
  );
}

function FreshAccount(props: BootScreenProps) {
  // Users who sign in on any other page stay there.
  const [isOnTheWay] = useState(() => leadsIntoChat(window.location.pathname));
  // Before the services of the account start.
  useLayoutEffect(() => {
    if (isOnTheWay) restartBoot();
  }, [isOnTheWay]);
  return (
    isOnTheWay && (
      <OptionalPart>
        <Suspense fallback={<BlankSplash />}>
          <BootScreen {...props} />
        </Suspense>
      </OptionalPart>
    )
  );
}

const leadsIntoChat = (path: string): boolean => isHomeLikeRoute(path) || path.startsWith('/invite/');
