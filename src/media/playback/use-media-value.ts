import { useSyncExternalStore } from 'react';

const EVENTS = ['play', 'pause', 'ended', 'timeupdate', 'seeking', 'durationchange', 'loadedmetadata', 'volumechange'];

/** A property of a media element, updated when it changes. `absent` is the value without an element. */
export function useMediaValue<Value extends boolean | number>(
  element: HTMLMediaElement | null,
  read: (element: HTMLMediaElement) => Value,
  absent: Value,
): Value {
  const subscribe = (listener: () => void) => {
    for (const event of EVENTS) element?.addEventListener(event, listener);
    return () => {
      for (const event of EVENTS) element?.removeEventListener(event, listener);
    };
  };
  return useSyncExternalStore(subscribe, () => (element ? read(element) : absent));
}

export const useIsPlaying = (element: HTMLMediaElement | null): boolean =>
  useMediaValue(element, ({ paused, ended }) => !paused && !ended, false);

/** In seconds, rounded down to a quarter. */
export const useCurrentTime = (element: HTMLMediaElement | null): number =>
  useMediaValue(element, ({ currentTime }) => Math.floor(currentTime * 4) / 4, 0);

/**
 * In seconds. `known`, a whole number, is used until the file has loaded. Firefox finds only the first fragment of some
 * recordings, so lengths that are shorter by more than the rounding are ignored.
 */
export const useMediaLength = (element: HTMLMediaElement | null, known = 0): number =>
  useMediaValue(
    element,
    ({ duration }) => (Number.isFinite(duration) && duration > Math.max(0, known - 1) ? duration : known),
    known,
  );
