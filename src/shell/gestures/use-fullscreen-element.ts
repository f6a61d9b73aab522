import { useSyncExternalStore } from 'react';

/** What fills the screen now. Nothing outside of it can be seen, so what opens meanwhile is drawn inside. */
export function useFullscreenElement(): HTMLElement | null {
  const element = useSyncExternalStore(subscribe, () => document.fullscreenElement);
  return element instanceof HTMLElement ? element : null;
}

function subscribe(onChange: () => void) {
  document.addEventListener('fullscreenchange', onChange);
  return () => document.removeEventListener('fullscreenchange', onChange);
}
