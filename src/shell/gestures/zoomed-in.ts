// Two fingers enlarge the page. As long as it is enlarged, one finger moves the picture, and nothing else may follow it.
import type { Release } from '#src/core/contracts/release.ts';

/** The scale is seldom exactly 1 again when somebody has zoomed out. */
const ENLARGED = 1.01;

export const isZoomedIn = (): boolean => (globalThis.visualViewport?.scale ?? 1) > ENLARGED;

/** Panes, messages and sheets then hear of no moving finger, and their styles hold it back no more (`touch-list`). */
export function watchZoom(): Release {
  const viewport = globalThis.visualViewport;
  if (!viewport) return () => {};
  const keepQuiet = (event: Event) => isZoomedIn() && event.stopPropagation();
  const tellStyles = () => document.documentElement.toggleAttribute('data-zoomed', isZoomedIn());
  tellStyles();
  viewport.addEventListener('resize', tellStyles);
  window.addEventListener('touchmove', keepQuiet, { capture: true, passive: true });
  return () => {
    viewport.removeEventListener('resize', tellStyles);
    window.removeEventListener('touchmove', keepQuiet, { capture: true });
  };
}
