// Pauses video and audio when the desktop shell hides its window. Calls go on.
import { useSyncExternalStore } from 'react';
import type { Release } from '../contracts/release.ts';
import { onDesktopWindowHidden } from '../desktop/desktop-window.ts';
import { Listeners } from '../listeners.ts';

let pauseCount = 0;
const paused = new Listeners();

/** Pauses everything that plays with sound, except live streams. */
export function pauseAllMedia(container: ParentNode = document): void {
  for (const element of container.querySelectorAll<HTMLMediaElement>('audio, video')) {
    if (!element.paused && !element.muted && !element.srcObject) element.pause();
  }
  pauseCount += 1;
  paused.notify();
}

/** Increases with each pause, so that players can tell it from a pause by the user. */
export const useMediaPauseCount = (): number =>
  useSyncExternalStore(
    (listener) => paused.subscribe(listener),
    () => pauseCount,
    () => 0,
  );

export const startMediaPauseOnHide = (): Release => onDesktopWindowHidden(() => pauseAllMedia());
