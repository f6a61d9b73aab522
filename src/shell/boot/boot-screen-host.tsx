import { useQuery } from '@tanstack/react-query';
import { Suspense, useEffect, useState } from 'react';
import { getBootActivePubkey } from '#src/core/config/active-account.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { ownRelayListKey } from '#src/core/names/query-keys.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { lazyModule } from '#src/core/waves.ts';
import { useFreshLogin } from '#src/onboarding/firstrun/fresh-login.ts';
import { BlankSplash } from '#src/shell/ui/boot-splash.tsx';
import { lazyPart } from '#src/shell/ui/lazy-part.tsx';
import { OptionalPart } from '#src/shell/ui/optional-part.tsx';
import { isHomeLikeRoute } from './home-like-route.ts';

const BootScreen = lazyPart(
  'sign-in',
  async () => (await import('#src/onboarding/firstrun/boot-screen.tsx')).BootScreen,
);
const loadRestoring = lazyModule('elsewhere', () => import('#src/onboarding/firstrun/restore-relay-list.ts'));

/** For an account that has just come to this device: finds its relays, and covers the page until that stands. */
export function BootScreenHost() {
  const { acknowledge, freshPubkey } = useFreshLogin();
  useEffect(() => {
    if (getBootActivePubkey() === null) BootScreen.preload(); // It shows in the frame in which somebody is signed in.
  }, []);
  return freshPubkey && <FreshAccount key={freshPubkey} pubkey={freshPubkey} onDone={acknowledge} />;
}

interface FreshAccountProps {
  readonly pubkey: Pubkey;
  readonly onDone: () => void;
}

function FreshAccount({ onDone, pubkey }: FreshAccountProps) {
  const { nostr } = useNostr();
  const settings = useAppContext();
  const { data: relayCount } = useQuery({
    queryKey: ownRelayListKey(pubkey),
    queryFn: async () => (await loadRestoring()).restoreRelayList(nostr, settings, pubkey),
    retry: false,
    staleTime: Infinity,
    networkMode: 'always',
  });
  // Whoever signs in on any other page goes on there.
  const [isOnTheWay] = useState(() => leadsIntoChat(window.location.pathname));
  return (
    isOnTheWay && (
      <OptionalPart>
        <Suspense fallback={<BlankSplash />}>
          <BootScreen pubkey={pubkey} relayCount={relayCount} onDone={onDone} />
        </Suspense>
      </OptionalPart>
    )
  );
}

const leadsIntoChat = (path: string): boolean => isHomeLikeRoute(path) || path.startsWith('/invite/');
