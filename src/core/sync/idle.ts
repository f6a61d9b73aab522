// The phone app in the background. It rests after a moment if the phone's own service watches the relays for it.
import type { Release } from '../contracts/release.ts';
import { Listeners } from '../listeners.ts';
import { onAppStateChange } from './app-state.ts';

const IDLE_DELAY_MS = 15_000;

let idle = false;
let enabled = false;
const holds = new Set<symbol>();
const changes = new Listeners();

export const isIdle = (): boolean => idle;
export const onIdleChange = (listener: () => void): Release => changes.subscribe(listener);

/** Whether something else delivers messages while the app rests. If not, the app never rests. */
export function setIdleEnabled(next: boolean): void {
  enabled = next;
  if (!next) setIdle(false);
}

/** Keeps the app awake, for example during a call. */
export function holdAwake(): Release {
  const hold = Symbol('hold');
  holds.add(hold);
  setIdle(false);
  return () => void holds.delete(hold);
}

/** Follows the state of the phone app. Elsewhere the app is never idle. */
export function watchIdle(): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wake = () => setIdle(false);
  const stopListening = onAppStateChange((isActive) => {
    clearTimeout(timer);
    if (isActive) wake();
    else timer = setTimeout(() => setIdle(enabled && holds.size === 0 && !isMediaPlaying()), IDLE_DELAY_MS);
  });
  // Media events don't bubble, but they can be captured.
  globalThis.document?.addEventListener('play', wake, true);
  return () => {
    clearTimeout(timer);
    stopListening();
    globalThis.document?.removeEventListener('play', wake, true);
    wake();
  };
}

const isMediaPlaying = (): boolean =>
  [...document.querySelectorAll<HTMLMediaElement>('audio, video')].some(({ paused, ended }) => !paused && !ended);

function setIdle(next: boolean): void {
  if (next === idle) return;
  idle = next;
  changes.notify();
}
