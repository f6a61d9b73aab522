import type { Release } from '#src/core/contracts/release.ts';

interface Watch {
  readonly observer: IntersectionObserver;
  readonly callbacks: Map<Element, () => void>;
}

/** One observer for all elements with the same margin, because there can be hundreds. */
const watches = new Map<number, Watch>();

/** Calls back once, when the element is this close to the screen. Immediately if the browser can't tell. */
export function whenNear(element: Element, marginPx: number, callback: () => void): Release {
  if (typeof IntersectionObserver === 'undefined') {
    callback();
    return () => {};
  }
  const { observer, callbacks } = watches.get(marginPx) ?? createWatch(marginPx);
  callbacks.set(element, callback);
  observer.observe(element);
  return () => {
    callbacks.delete(element);
    observer.unobserve(element);
  };
}

function createWatch(marginPx: number): Watch {
  const callbacks = new Map<Element, () => void>();
  const margin = `${marginPx}px`;
  const observer = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) {
        const callback = callbacks.get(target);
        if (!isIntersecting || !callback) continue;
        callbacks.delete(target);
        observer.unobserve(target);
        callback();
      }
    },
    // Scrolling lists inside the page would otherwise cut off the margin.
    { rootMargin: margin, scrollMargin: margin },
  );
  const watch = { observer, callbacks };
  watches.set(marginPx, watch);
  return watch;
}
