import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import type { Area } from './window-geometry.ts';
import type { FloatingVariant } from './window-place.ts';

const MARGIN = { desktop: 12, mobile: 8 };

/**
 * The part of the screen in which the small window may stand. `reserve` is the height of the call bar at the lower
 * edge.
 */
export function useWindowArea(variant: FloatingVariant, reserve: number): Area {
  const read = () => (variant === 'desktop' ? pageArea() : visibleArea(reserve)).join(' ');
  const [left = 0, top = 0, width = 0, height = 0] = useSyncExternalStore(subscribe, read).split(' ').map(Number);
  return { left, top, width, height };
}

type Edges = readonly [left: number, top: number, width: number, height: number];

const pageArea = (): Edges => inset([0, 0, innerWidth, innerHeight], MARGIN.desktop);

/** The part of a phone's screen that isn't covered by the notch or the keyboard. */
function visibleArea(reserve: number): Edges {
  const { offsetLeft = 0, offsetTop = 0, width = innerWidth, height = innerHeight } = window.visualViewport ?? {};
  const style = getComputedStyle(document.documentElement);
  const safe = (side: string) => Number.parseFloat(style.getPropertyValue(`--safe-area-inset-${side}`)) || 0;
  const [left, top] = [safe('left'), safe('top')];
  return inset(
    [offsetLeft + left, offsetTop + top, width - left - safe('right'), height - top - reserve],
    MARGIN.mobile,
  );
}

const inset = ([left, top, width, height]: Edges, by: number): Edges => [
  left + by,
  top + by,
  Math.max(0, width - 2 * by),
  Math.max(0, height - 2 * by),
];

function subscribe(onChange: () => void): Release {
  const stop = new AbortController();
  const { signal } = stop;
  for (const type of ['resize', 'orientationchange']) window.addEventListener(type, onChange, { signal });
  for (const type of ['resize', 'scroll']) window.visualViewport?.addEventListener(type, onChange, { signal });
  return () => stop.abort();
}
