// The desktop shell keeps hidden windows running. After a while such a window is "resting", and animated images stop.
import type { Release } from '#src/core/contracts/release.ts';
import { onDesktopWindowVisibility } from '#src/core/desktop/desktop-window.ts';
import { Listeners } from '#src/core/listeners.ts';

const REST_DELAY_MS = 10_000;

let resting = false;
const changes = new Listeners();

/** Always false outside the desktop shell. */
export const isWindowResting = (): boolean => resting;

export const onWindowRestingChange = (listener: () => void): Release => changes.subscribe(listener);

/** Follows the desktop shell's notifications about the window's visibility. */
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
  changes.notify();
}
