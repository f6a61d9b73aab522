import type { Release } from '#src/core/contracts/release.ts';

/**
 * What only somebody who acts needs: to write, send, change, react. Nothing of it is loaded for reading. The build puts
 * all of it into one file, which is there before the first letter has been typed. Whoever uses one of these imports it
 * at its use, in the same way as here.
 */
const ACTING_PARTS: readonly (() => Promise<unknown>)[] = [() => import('#src/shell/ui/shared-tooltip.tsx')];

const SIGNS = ['pointermove', 'pointerdown', 'touchstart', 'wheel', 'keydown'] as const;

/** Loads the acting parts at the first sign of a person. */
export function watchFirstSign(): Release {
  const stop = new AbortController();
  const load = () => {
    stop.abort();
    // Whoever needs one that did not come meets the failure again.
    for (const part of ACTING_PARTS) part().catch(() => {});
  };
  for (const type of SIGNS) {
    document.addEventListener(type, load, { capture: true, passive: true, signal: stop.signal });
  }
  return () => stop.abort();
}
