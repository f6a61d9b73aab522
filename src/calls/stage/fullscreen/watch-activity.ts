// Hides the controls over a full-screen video when the user only watches.
import type { Release } from '#src/core/contracts/release.ts';
import { swallowClick } from '#src/shell/gestures/swallow-click.ts';

const HIDE_AFTER_MS = 3_000;
/** Marks the element that holds the controls. */
export const FULLSCREEN_CONTROLS = 'data-fullscreen-controls';

const OPEN_WINDOW = ':is([role="dialog"], [role="menu"], [role="listbox"])[data-state="open"]';

/** Calls `setVisible` when the controls should appear or disappear. */
export function watchActivity(element: HTMLElement, setVisible: (isVisible: boolean) => void): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isPressed = false;
  let isShown = false;
  const stop = new AbortController();

  const isHeld = () => {
    const controls = element.querySelector(`[${FULLSCREEN_CONTROLS}]`);
    return (
      isPressed ||
      element.querySelector(OPEN_WINDOW) !== null ||
      controls?.matches(':hover, :has(:focus-visible)') === true
    );
  };
  const change = (next: boolean) => {
    isShown = next;
    setVisible(next);
  };
  const show = () => {
    change(true);
    clearTimeout(timer);
    timer = setTimeout(() => (isHeld() ? show() : change(false)), HIDE_AFTER_MS);
  };
  const press = ({ target }: Event) => {
    // The click would hit the control that appears under the finger, such as the one that leaves the call.
    if (!isShown && !(target as Element).closest('button')) swallowClick();
    isPressed = true;
    show();
  };
  const letGo = () => {
    if (!isPressed) return;
    isPressed = false;
    show();
  };

  const on = (target: EventTarget, types: readonly string[], listener: (event: Event) => void) => {
    for (const type of types) {
      target.addEventListener(type, listener, { capture: true, passive: true, signal: stop.signal });
    }
  };
  on(element, ['pointermove', 'focusin', 'focusout'], show);
  on(element, ['pointerdown', 'touchstart'], press);
  on(document, ['keydown'], show);
  on(window, ['pointerup', 'pointercancel', 'touchend', 'touchcancel'], letGo);
  show();
  return () => {
    clearTimeout(timer);
    stop.abort();
  };
}
