import type { Release } from '#src/core/contracts/release.ts';
import { EVENT_ID } from '../../dom-attributes.ts';

/** Reports which messages of a scroll area are visible: initially and after every change, at most once per frame. */
export function watchVisibleMessages(area: HTMLElement, onSeen: (ids: ReadonlySet<string>) => void): Release {
  let frame = 0;
  const check = () => {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      const isShown = document.visibilityState === 'visible' && area.clientWidth > 0 && area.clientHeight > 0;
      if (isShown) onSeen(visibleMessages(area));
    });
  };
  const stop = new AbortController();
  area.addEventListener('scroll', check, { passive: true, signal: stop.signal });
  document.addEventListener('visibilitychange', check, { signal: stop.signal });
  const sizes = new ResizeObserver(check);
  for (const element of [area, ...area.children]) sizes.observe(element);
  check();
  return () => {
    stop.abort();
    sizes.disconnect();
    cancelAnimationFrame(frame);
  };
}

function visibleMessages(area: Element): Set<string> {
  const view = area.getBoundingClientRect();
  const isInView = (element: Element) => {
    const { top, bottom, height } = element.getBoundingClientRect();
    return height > 0 && bottom > view.top && top < view.bottom;
  };
  const shown = [...area.querySelectorAll(`[${EVENT_ID}]`)].filter(isInView);
  return new Set(shown.map((element) => element.getAttribute(EVENT_ID) ?? ''));
}
