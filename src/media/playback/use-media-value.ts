import { useSyncExternalStore } from 'react';

const EVENTS = ['play', 'pause', 'ended', 'timeupdate', 'seeking', 'durationchange', 'loadedmetadata', 'volumechange'];

/** Something that a player's element knows, as often as it changes; `absent` as long as there is no element. */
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

/** In seconds, in steps that an eye can tell. */
export const useCurrentTime = (element: HTMLMediaElement | null): number =>
  useMediaValue(element, ({ currentTime }) => Math.floor(currentTime * 4) / 4, 0);

/**
 * In seconds; `known`, a whole number, until the file tells. Firefox finds only the first fragment of some recordings, so a
 * length that is shorter by more than the rounding is not believed.
 */
export const useMediaLength = (element: HTMLMediaElement | null, known = 0): number =>
  useMediaValue(
    element,
    ({ duration }) => (Number.isFinite(duration) && duration > Math.max(0, known - 1) ? duration : known),
    known,
  );
