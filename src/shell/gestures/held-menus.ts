import type { Release } from '#src/core/contracts/release.ts';
import { hapticImpact } from './haptics.ts';
import { holdTimeout } from './hold-timeout.ts';
import { openContextMenuAt } from './open-context-menu.ts';
import { swallowClick } from './swallow-click.ts';

/** Longer than browsers wait that open context menus themselves. */
const HOLD_MS = 700;
const SLOP_PX = 10;

/**
 * Not every browser fires `contextmenu` on a long press; iPhones never do. This opens the menu of elements with
 * `data-held-menu` in any case.
 */
export function watchHeldMenus(): Release {
  const stop = new AbortController();
  let start: PointerEvent | undefined;
  let cancelHold: Release | undefined;
  const letGo = () => {
    cancelHold?.();
    start = undefined;
  };
  const open = ({ clientX, clientY, target }: PointerEvent) => {
    letGo();
    if (!openContextMenuAt(target, clientX, clientY)) return;
    swallowClick();
    hapticImpact('medium');
  };
  const on = (
    type: 'pointerdown' | 'pointermove' | 'pointerup' | 'pointercancel',
    react: (event: PointerEvent) => void,
  ) => window.addEventListener(type, react, { capture: true, passive: true, signal: stop.signal });

  on('pointerdown', (event) => {
    letGo(); // A second finger means a different gesture.
    if (event.pointerType !== 'touch' || !event.isPrimary) return;
    if (!(event.target instanceof Element) || !event.target.closest('[data-held-menu]')) return;
    start = event;
    cancelHold = holdTimeout(() => open(event), HOLD_MS);
  });
  on('pointermove', ({ clientX, clientY }) => {
    if (start && Math.hypot(clientX - start.clientX, clientY - start.clientY) > SLOP_PX) letGo();
  });
  on('pointerup', ({ timeStamp }) => {
    // While the page is busy, the timer fires after the finger has lifted.
    if (start && timeStamp - start.timeStamp >= HOLD_MS) open(start);
    else letGo();
  });
  on('pointercancel', letGo);
  window.addEventListener('contextmenu', letGo, { capture: true, signal: stop.signal });
  return () => {
    stop.abort();
    letGo();
  };
}
