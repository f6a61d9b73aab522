import type { Release } from '#src/core/contracts/release.ts';
import { holdTimeout } from '../../gestures/hold-timeout.ts';

const LONG_PRESS_MS = 700;

export type LongPressGate = ReturnType<typeof createLongPressGate>;

/**
 * The menu primitive asks to open after a held touch, by a timer that a stalled page fires late. The gate lets it in only
 * when the finger has really stayed; right clicks and the system's own menu gesture pass at once.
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
    /** A finger has come down; `open` is called when it has stayed and the menu has asked meanwhile. */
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
    /** Asked when the primitive wants to open; a refusal is made good once the press has lasted. */
    mayOpen(): boolean {
      if (atOnce || !cancelHold) return true;
      deferred = true;
      return false;
    },
  };
}
