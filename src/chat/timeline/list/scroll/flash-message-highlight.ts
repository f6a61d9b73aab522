// Shows the reader which message a jump was about.
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import { applyRememberedQuoteHighlight } from '../quotes/remembered-quote.ts';

const FLASH_MS = 2_000;
/** For a jump that was the purpose of opening the conversation. */
const FOCUSED_FLASH_MS = 3_000;
const FADE_MS = 1_000;
const FLASH_ID = 'message-flash';

/** Brings the element to the middle of its list and lights it up for a moment. */
export function flashMessageHighlight(element: HTMLElement, focused = false): void {
  centerInScrollParent(element);
  // What loads around it in the first moments would push it away.
  requestAnimationFrame(() => {
    centerInScrollParent(element);
    requestAnimationFrame(() => centerInScrollParent(element));
  });
  void applyRememberedQuoteHighlight(element);
  flash(element, focused ? FOCUSED_FLASH_MS : FLASH_MS);
}

/** An animation, since classes and styles of the element belong to the component that draws it. */
function flash(element: HTMLElement, shownMs: number): void {
  for (const running of element.getAnimations()) if (running.id === FLASH_ID) running.cancel();
  const totalMs = shownMs + FADE_MS;
  const ground = 'hsl(var(--primary) / 0.14)';
  const easing = isReducedMotion() ? 'step-end' : 'linear';
  element.animate(
    // Without an end the colour fades to the element's own.
    [{ backgroundColor: ground }, { backgroundColor: ground, offset: shownMs / totalMs, easing }],
    { id: FLASH_ID, duration: totalMs },
  );
  const edge = { boxShadow: 'inset 3px 0 hsl(var(--primary))', borderRadius: '0.375rem' };
  element.animate([edge, edge], { id: FLASH_ID, duration: totalMs });
}

/** The closest element around this one that has more to show than fits. */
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

/** How far the element's place lies below the middle of the area, in pixels. */
export function offsetFromCentre(element: Element, area: Element): number {
  const row = element.getBoundingClientRect();
  return row.top - area.getBoundingClientRect().top - (area.clientHeight - row.height) / 2;
}
