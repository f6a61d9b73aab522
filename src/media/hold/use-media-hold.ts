import { useContext } from 'react';
import { AppContext } from '#src/core/config/app-context.ts';
import { MediaHoldContext, useIsMediaRevealed, type MediaHold } from './media-hold.ts';

/**
 * Whether a website is held back, because it would learn who reads a link to it. This also protects the sender of the
 * link.
 */
export function useIsSiteHeld(url: string | undefined, key: string): boolean {
  const hold = useContext(MediaHoldContext);
  const isRevealed = useIsMediaRevealed(key);
  return url !== undefined && !isRevealed && !!hold?.host('', url, true);
}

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
