import type { Release } from '#src/core/contracts/release.ts';

const SIGNS = ['pointermove', 'pointerdown', 'touchstart', 'wheel', 'keydown'] as const;

let hasSigned = false;

/** Somebody has done something since the page began. */
export const hasFirstSign = (): boolean => hasSigned;

/** Calls once, at the next sign of a person: whoever only reads needs less than somebody who acts. */
export function onFirstSign(act: (sign: Event) => void): Release {
  const stop = new AbortController();
  const listen = (sign: Event) => {
    hasSigned = true;
    stop.abort();
    act(sign);
  };
  for (const type of SIGNS) {
    document.addEventListener(type, listen, { capture: true, passive: true, signal: stop.signal });
  }
  return () => stop.abort();
}
