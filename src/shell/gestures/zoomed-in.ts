// While the page is pinch-zoomed, dragging with one finger moves the viewport, so other gestures must be disabled.
import type { Release } from '#src/core/contracts/release.ts';

/** After zooming out, the scale is seldom exactly 1. */
const ENLARGED = 1.01;

export const isZoomedIn = (): boolean => (globalThis.visualViewport?.scale ?? 1) > ENLARGED;

/**
 * While zoomed, hides touch movements from panes, messages and sheets, and marks the page so that their styles allow
 * panning (`touch-list`).
 */
export function watchZoom(): Release {
  const viewport = globalThis.visualViewport;
  if (!viewport) return () => {};
  const keepQuiet = (event: Event) => isZoomedIn() && event.stopPropagation();
  const updateStyles = () => document.documentElement.toggleAttribute('data-zoomed', isZoomedIn());
  updateStyles();
  viewport.addEventListener('resize', updateStyles);
  window.addEventListener('touchmove', keepQuiet, { capture: true, passive: true });
  return () => {
    viewport.removeEventListener('resize', updateStyles);
    window.removeEventListener('touchmove', keepQuiet, { capture: true });
  };
}
