import { useSyncExternalStore } from 'react';

/** The element in fullscreen mode, or null. Nothing outside it is visible, so overlays must render inside it. */
export function useFullscreenElement(): HTMLElement | null {
  const element = useSyncExternalStore(subscribe, () => document.fullscreenElement);
  return element instanceof HTMLElement ? element : null;
}

function subscribe(onChange: () => void) {
  document.addEventListener('fullscreenchange', onChange);
  return () => document.removeEventListener('fullscreenchange', onChange);
}
