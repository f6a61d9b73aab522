// Media can be held back: it then loads only when the reader asks for it. The chat says whose media and which hosts.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
import { AppContext } from '#src/core/config/app-context.ts';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { isMediaRevealed, subscribeMediaReveals } from './revealed-media.ts';

export interface MediaHold {
  /** All media of this person waits. */
  media(pubkey: string): boolean;
  /** This person's media at this address waits, because of the host. No proxy stands before what is called directly. */
  host(pubkey: string, url: string, isDirect?: boolean): boolean;
  /** Why media waits. */
  readonly mode: AppConfig['communityMediaAutoload'] | 'strangers';
}

/** Filled by conversations that hold media back. Elsewhere only that of muted people waits. */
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

/** Answers for the addresses of one person's media, which the reader may have revealed under `key`. */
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

/** Whether a site waits that would learn who reads a link to it. Whoever has sent the link is a reader too. */
export function useIsSiteHeld(url: string | undefined, key: string): boolean {
  const hold = useContext(MediaHoldContext);
  const isRevealed = useIsMediaRevealed(key);
  return url !== undefined && !isRevealed && !!hold?.host('', url, true);
}

const holdsNone = () => false;
const holdsAll = () => true;

export const useMediaHoldMode = (): MediaHold['mode'] | undefined => useContext(MediaHoldContext)?.mode;

/** Lets media of a host load for good; nothing where there are no settings. */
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
