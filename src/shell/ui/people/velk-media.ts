// Pictures on workspace servers open only with a signature. The media folder knows how to ask for them and says so here.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

export interface VelkMedia {
  isVelkMediaUrl(url: string): boolean;
  /** Resolves to an object URL. */
  fetchVelkMedia(url: string, signal: AbortSignal): Promise<string>;
  /** Calls back when another server is known. */
  subscribeVelkHosts(listener: () => void): Release;
}

let velkMedia: VelkMedia | undefined;
const changes = new Listeners();
const subscribe = (listener: () => void): Release => changes.subscribe(listener);

/** Pictures can be there before. */
export function registerVelkMedia(source: VelkMedia): Release {
  velkMedia = source;
  const stopListening = source.subscribeVelkHosts(() => changes.notify());
  changes.notify();
  return () => {
    stopListening();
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
    subscribe,
    () => isVelkMediaUrl(url),
    () => false,
  );
