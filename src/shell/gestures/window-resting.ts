// The desktop shell keeps a hidden window running. After a while such a window rests: pictures stand still in it.
import type { Release } from '#src/core/contracts/release.ts';
import { onDesktopWindowVisibility } from '#src/core/desktop/desktop-window.ts';

const REST_DELAY_MS = 10_000;

let resting = false;
const listeners = new Set<() => void>();

/** Never true outside the desktop shell. */
export const isWindowResting = (): boolean => resting;

export function onWindowRestingChange(listener: () => void): Release {
  const own = () => listener();
  listeners.add(own);
  return () => void listeners.delete(own);
}

/** Follows the desktop shell's notices about its window. */
export function watchWindowResting(): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wake = () => {
    clearTimeout(timer);
    setResting(false);
  };
  const stopListening = onDesktopWindowVisibility((visible) => {
    clearTimeout(timer);
    if (visible) wake();
    else timer = setTimeout(() => setResting(true), REST_DELAY_MS);
  });
  return () => {
    stopListening();
    wake();
  };
}

function setResting(next: boolean): void {
  if (next === resting) return;
  resting = next;
  document.documentElement.toggleAttribute('data-resting', next);
  for (const listener of listeners) {
    try {
      listener();
    } catch (error) {
      console.error(error); // One picture's fault must not keep the others awake.
    }
  }
}
