// Media can be held back. Then it loads only if the reader asks for it. The chat decides whose media, and which hosts.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { isMediaRevealed, subscribeMediaReveals } from './revealed-media.ts';

export interface MediaHold {
  /** Whether all media of this user is held back. */
  media(pubkey: string): boolean;
  /** Whether this URL is held back because of its host. `isDirect`: the request wouldn't use a proxy. */
  host(pubkey: string, url: string, isDirect?: boolean): boolean;
  /** Why media is held back. */
  readonly mode: AppConfig['communityMediaAutoload'] | 'strangers';
}

/** Provided by conversations that hold media back. Elsewhere, only media of muted users is held back. */
export const MediaHoldContext = createContext<MediaHold | undefined>(undefined);

export const useIsMuted = (pubkey: string | undefined): boolean =>
  useContext(MuteListContext).mutedPubkeys.has(pubkey ?? '');

export function useIsMediaHeld(pubkey: string | undefined): boolean {
  const hold = useContext(MediaHoldContext);
  const isMuted = useIsMuted(pubkey);
  return isMuted || (!!pubkey && !!hold?.media(pubkey));
}

export const useIsMediaRevealed = (key: string | undefined): boolean =>
  useSyncExternalStore(
    subscribeMediaReveals,
    () => isMediaRevealed(key),
    () => false,
  );

/**
 * Returns a function that checks URLs of a user's media. `key` is the one under which the reader may have revealed it.
 */
export function useMediaHostHold(
  pubkey: string | undefined,
  key: string | undefined,
): (url: string, isDirect?: boolean) => boolean {
  const hold = useContext(MediaHoldContext);
  const isHeld = useIsMediaHeld(pubkey);
  const isRevealed = useIsMediaRevealed(key);
  if (!pubkey || isRevealed) return holdsNone;
  return isHeld ? holdsAll : (url, isDirect) => !!hold?.host(pubkey, url, isDirect);
}

/**
 * Whether a website is held back, because it would learn who reads a link to it. This also protects the sender of the
 * link.
 */
export function useIsSiteHeld(url: string | undefined, key: string): boolean {
  const hold = useContext(MediaHoldContext);
  const isRevealed = useIsMediaRevealed(key);
  return url !== undefined && !isRevealed && !!hold?.host('', url, true);
}

const holdsNone = () => false;
const holdsAll = () => true;

export const useMediaHoldMode = (): MediaHold['mode'] | undefined => useContext(MediaHoldContext)?.mode;

/** Always allows media from a host. Undefined where there are no settings. */
export function useTrustMediaHost(): ((host: string) => void) | undefined {
  const updateConfig = useContext(AppContext)?.updateConfig;
  return (
    updateConfig &&
    ((host) => {
      const name = host.toLowerCase();
      updateConfig((config) => {
        const { trustedMediaHosts } = config;
        return trustedMediaHosts.includes(name)
          ? config
          : { ...config, trustedMediaHosts: [...trustedMediaHosts, name] };
      });
    })
  );
}
