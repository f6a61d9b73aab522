// Highlights the message to which a jump has led.
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import { applyRememberedQuoteHighlight } from '../quotes/remembered-quote.ts';

const FLASH_MS = 2_000;
/** For a jump with which the conversation was opened. */
const FOCUSED_FLASH_MS = 3_000;
const FADE_MS = 1_000;
const FLASH_ID = 'message-flash';

/** Scrolls the element to the middle of its list and highlights it for a moment. */
export function flashMessageHighlight(element: HTMLElement, focused = false): void {
  centerInScrollParent(element);
  // Content that loads around it in the first frames would move it away.
  requestAnimationFrame(() => {
    centerInScrollParent(element);
    requestAnimationFrame(() => centerInScrollParent(element));
  });
  void applyRememberedQuoteHighlight(element);
  flash(element, focused ? FOCUSED_FLASH_MS : FLASH_MS);
}

/** Uses an animation because the element's classes and styles belong to the component that renders it. */
function flash(element: HTMLElement, shownMs: number): void {
  for (const running of element.getAnimations()) if (running.id === FLASH_ID) running.cancel();
  const totalMs = shownMs + FADE_MS;
  const ground = 'hsl(var(--primary) / 0.14)';
  const easing = isReducedMotion() ? 'step-end' : 'linear';
  element.animate(
    // Without a final keyframe the colour fades to the element's own.
    [{ backgroundColor: ground }, { backgroundColor: ground, offset: shownMs / totalMs, easing }],
    { id: FLASH_ID, duration: totalMs },
  );
  const edge = { boxShadow: 'inset 3px 0 hsl(var(--primary))', borderRadius: '0.375rem' };
  element.animate([edge, edge], { id: FLASH_ID, duration: totalMs });
}

/** The closest scrollable ancestor that overflows. */
export function scrollableAncestor(element: Element): Element | undefined {
  for (let each = element.parentElement; each; each = each.parentElement) {
    if (each.scrollHeight > each.clientHeight && /auto|scroll|overlay/.test(getComputedStyle(each).overflowY)) {
      return each;
    }
  }
  return undefined;
}

function centerInScrollParent(element: Element): void {
  const area = scrollableAncestor(element);
  if (area) area.scrollTop += offsetFromCentre(element, area);
}

/** How far the element lies below its centred position in the area, in pixels. */
export function offsetFromCentre(element: Element, area: Element): number {
  const row = element.getBoundingClientRect();
  return row.top - area.getBoundingClientRect().top - (area.clientHeight - row.height) / 2;
}
