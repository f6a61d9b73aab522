// Images on workspace servers can only be loaded with a signed request. The media feature registers the functions for
// this.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

export interface VelkMedia {
  isVelkMediaUrl(url: string): boolean;
  /** Resolves to an object URL. */
  fetchVelkMedia(url: string, signal: AbortSignal): Promise<string>;
  /** Notifies when a further server is known. */
  subscribeVelkHosts(listener: () => void): Release;
}

let velkMedia: VelkMedia | undefined;
const changes = new Listeners();
const subscribe = (listener: () => void): Release => changes.subscribe(listener);

/** Images may already be mounted when this is called. */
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
