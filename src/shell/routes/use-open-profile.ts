import { useContext } from 'react';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { RouteNavigationContext } from './navigation.ts';
import { backgroundFor, ProfileOverlayContext } from './overlays.ts';

/** Opens a person's profile over the page. Without a signed-in user, opens the person's public page. */
export function useOpenProfile(): (pubkey: string) => void {
  const navigation = useContext(RouteNavigationContext);
  const { begin } = useContext(ProfileOverlayContext);
  const isSignedIn = useContext(CurrentUserContext).user !== undefined;
  return (pubkey) => {
    if (!navigation) return;
    const { location, navigate } = navigation;
    if (isSignedIn) begin();
    const state = isSignedIn ? { backgroundLocation: backgroundFor(location.current) } : null;
    void navigate.current(`/${safeNpubEncode(pubkey) ?? pubkey}`, { state });
  };
}
