import type { Release } from '#src/core/contracts/release.ts';
import { holdTimeout } from '../../gestures/hold-timeout.ts';

const LONG_PRESS_MS = 700;

export type LongPressGate = ReturnType<typeof createLongPressGate>;

/**
 * The menu primitive opens on a long press by a timer, which fires late if the page was blocked. This gate only allows
 * opening if the finger has really been held; right clicks and the system's own gesture are allowed immediately.
 */
export function createLongPressGate() {
  let cancelHold: Release | undefined;
  let deferred = false;
  let atOnce = false;

  function letGo(): void {
    cancelHold?.();
    cancelHold = undefined;
    deferred = false;
  }

  return {
    /**
     * Call this on touch. `open` is called if the primitive has asked to open by the time that the press has lasted
     * long enough.
     */
    press(open: () => void): void {
      letGo();
      atOnce = false;
      cancelHold = holdTimeout(() => {
        cancelHold = undefined;
        if (deferred) open();
        deferred = false;
      }, LONG_PRESS_MS);
    },
    letGo,
    openAtOnce(): void {
      atOnce = true;
      setTimeout(() => (atOnce = false));
    },
    /** Called when the primitive wants to open. If denied, the menu opens when the press has lasted long enough. */
    mayOpen(): boolean {
      if (atOnce || !cancelHold) return true;
      deferred = true;
      return false;
    },
  };
}
