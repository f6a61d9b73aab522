// Pictures on workspace servers open only with a signature. The media folder knows how to ask for them and says so here.
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';

export interface VelkMedia {
  isVelkMediaUrl(url: string): boolean;
  /** Resolves to an object URL. */
  fetchVelkMedia(url: string, signal: AbortSignal): Promise<string>;
  /** Calls back when another server is known. */
  subscribeVelkHosts(listener: () => void): Release;
}

let velkMedia: VelkMedia | undefined;

export function registerVelkMedia(source: VelkMedia): Release {
  velkMedia = source;
  return () => {
    if (velkMedia === source) velkMedia = undefined;
  };
}

export const isVelkMediaUrl = (url: string | undefined): url is string => !!url && !!velkMedia?.isVelkMediaUrl(url);

export async function fetchVelkMedia(url: string, signal: AbortSignal): Promise<string> {
  if (!velkMedia) throw new Error('no source for workspace media');
  return velkMedia.fetchVelkMedia(url, signal);
}

export const useIsVelkMediaUrl = (url: string | undefined): boolean =>
  useSyncExternalStore(
    (listener) => velkMedia?.subscribeVelkHosts(listener) ?? (() => {}),
    () => isVelkMediaUrl(url),
    () => false,
  );

export interface VelkMediaSrc {
  readonly src: string | undefined;
  readonly loading: boolean;
  readonly error: boolean;
}

/** What an image element can show for the address: the address itself, or the picture fetched with a signature. */
export function useVelkMediaSrc(url: string | undefined): VelkMediaSrc {
  const guarded = useIsVelkMediaUrl(url);
  const [fetched, setFetched] = useState<{ readonly url: string; readonly src?: string }>();
  useEffect(() => {
    if (!guarded || !url) return undefined;
    const stop = new AbortController();
    const settle = (src?: string) => !stop.signal.aborted && setFetched(src ? { url, src } : { url });
    fetchVelkMedia(url, stop.signal).then(settle, () => settle());
    return () => stop.abort();
  }, [guarded, url]);

  if (!guarded) return { src: url, loading: false, error: false };
  if (fetched?.url !== url) return { src: undefined, loading: true, error: false };
  return { src: fetched?.src, loading: false, error: !fetched?.src };
}
