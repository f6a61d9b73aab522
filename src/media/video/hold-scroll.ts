// Browsers scroll the page when an element enters or leaves the full screen. This code restores the reader's position.
import type { Release } from '#src/core/contracts/release.ts';

const SETTLE_MS = 600;
/** If the full screen hasn't started after this time, the browser has refused it. */
const START_MS = 1_500;

let release: Release | undefined;

/**
 * Keeps the scroll positions around the element until the full screen has ended. Afterwards, the user can scroll at
 * once.
 */
export function holdScrollForFullscreen(element: Element): Release {
  release?.();
  const places = scrollPlacesOf(element);
  const [windowLeft, windowTop] = [scrollX, scrollY];
  let hasEntered = false;
  let settling: ReturnType<typeof setTimeout> | undefined;
  const stop = new AbortController();

  const end = () => {
    stop.abort();
    clearTimeout(settling);
    clearTimeout(starting);
    if (release === end) release = undefined;
  };
  const starting = setTimeout(() => !hasEntered && !document.fullscreenElement && end(), START_MS);
  const restore = () => {
    for (const { place, left, top } of places) {
      if (Math.abs(place.scrollTop - top) > 1) place.scrollTop = top;
      if (Math.abs(place.scrollLeft - left) > 1) place.scrollLeft = left;
    }
    if (Math.abs(scrollX - windowLeft) > 1 || Math.abs(scrollY - windowTop) > 1) {
      scrollTo({ left: windowLeft, top: windowTop, behavior: 'instant' });
    }
    if (document.fullscreenElement) hasEntered = true;
    else if (hasEntered) settling ??= setTimeout(end, SETTLE_MS);
  };
  const letGo = () => !document.fullscreenElement && end();
  const options = { capture: true, passive: true, signal: stop.signal };
  document.addEventListener('scroll', restore, options);
  document.addEventListener('wheel', letGo, options);
  document.addEventListener('touchstart', letGo, options);
  release = end;
  return end;
}

interface ScrollPlace {
  readonly place: Element;
  readonly left: number;
  readonly top: number;
}

function scrollPlacesOf(element: Element): ScrollPlace[] {
  const places: ScrollPlace[] = [];
  for (let place = element.parentElement; place; place = place.parentElement) {
    const canScroll = place.scrollHeight > place.clientHeight && /auto|scroll/.test(getComputedStyle(place).overflowY);
    if (canScroll) places.push({ place, left: place.scrollLeft, top: place.scrollTop });
  }
  return places;
}
