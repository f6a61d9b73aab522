// Media can be held back. Then it loads only if the reader asks for it. The chat decides whose media, and which hosts.
import { createContext, useContext, useSyncExternalStore } from 'react';
import type { AppConfig } from '#src/core/config/app-config.ts';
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

const holdsNone = () => false;
const holdsAll = () => true;
