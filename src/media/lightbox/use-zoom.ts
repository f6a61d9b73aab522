import { useEffect, useEffectEvent, useState, type PointerEvent } from 'react';
import {
  clampZoom,
  NO_ZOOM,
  zoomByPinch,
  zoomByTap,
  zoomByWheel,
  type Fingers,
  type Point,
  type Zoom,
  type ZoomSpace,
} from './plan-zoom.ts';

const DOUBLE_TAP_MS = 300;

/**
 * Zooms and moves the image in an element by touch, wheel and mouse. It changes the image's style without rendering.
 * The viewer around it doesn't receive the events that it handles, so a zoomed image is moved and doesn't change the
 * page.
 */
export function useZoom(isCurrent: boolean) {
  const [area, setArea] = useState<HTMLElement | null>(null);
  const [zoomer] = useState(createZoomer);
  useEffect(() => {
    if (!isCurrent) zoomer.reset();
  }, [zoomer, isCurrent]);

  const onWheel = useEffectEvent((event: WheelEvent) => zoomer.wheel(event));
  useEffect(() => {
    if (!area) return undefined;
    zoomer.attach(area);
    const listener = (event: WheelEvent) => onWheel(event);
    // React's own wheel listeners can't prevent scrolling.
    area.addEventListener('wheel', listener, { passive: false });
    return () => area.removeEventListener('wheel', listener);
  }, [area, zoomer]);
  return {
    ref: setArea,
    onPointerDown: (event: PointerEvent) => zoomer.down(event),
    onPointerMove: (event: PointerEvent) => zoomer.move(event),
    onPointerUp: (event: PointerEvent) => zoomer.up(event),
    onPointerCancel: (event: PointerEvent) => zoomer.up(event),
  };
}

function createZoomer() {
  let area: HTMLElement | undefined;
  let zoom: Zoom = NO_ZOOM;
  const pointers = new Map<number, Point>();
  /** The state when the number of pointers last changed. */
  let start: { readonly zoom: Zoom; readonly fingers: Fingers } | undefined;
  let lastTapMs = -Infinity;

  // A canvas if the user doesn't want animations.
  const picture = () => area?.querySelector<HTMLElement>(':scope > :is(img, canvas):not([hidden], .invisible)');
  const space = (): ZoomSpace => ({
    image: { width: picture()?.offsetWidth ?? 0, height: picture()?.offsetHeight ?? 0 },
    area: { width: area?.clientWidth ?? 0, height: area?.clientHeight ?? 0 },
  });
  const show = (next: Zoom, isAnimated = false) => {
    zoom = next;
    const style = picture()?.style;
    if (!style) return;
    style.transition = isAnimated ? 'transform 0.25s ease' : 'none';
    style.transform = next.scale === 1 ? '' : `translate(${next.x}px, ${next.y}px) scale(${next.scale})`;
    style.cursor = next.scale === 1 ? '' : 'grab';
  };
  const restart = () => {
    const places = [...pointers.values()];
    start = places.length > 0 ? { zoom, fingers: fingersOf(places) } : undefined;
  };
  return {
    attach(element: HTMLElement): void {
      area = element;
    },
    reset(): void {
      pointers.clear();
      start = undefined;
      show(NO_ZOOM);
    },
    down(event: PointerEvent): void {
      if (event.target !== picture() || event.button > 0) return;
      const isTouch = event.pointerType !== 'mouse';
      if (!isTouch && zoom.scale === 1) return;
      pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
      restart();
      if (zoom.scale > 1 && pointers.size === 1) event.stopPropagation();
      picture()?.setPointerCapture(event.pointerId);
      if (!isTouch) event.preventDefault();
      if (!isTouch || pointers.size > 1) return;
      const isSecondTap = event.timeStamp - lastTapMs < DOUBLE_TAP_MS;
      lastTapMs = isSecondTap ? -Infinity : event.timeStamp;
      if (!isSecondTap || !area) return;
      const { left, top, width, height } = area.getBoundingClientRect();
      const tap = { x: event.clientX - left - width / 2, y: event.clientY - top - height / 2 };
      show(zoomByTap(zoom, tap, space()), true);
      restart();
      event.stopPropagation();
    },
    move(event: PointerEvent): void {
      if (!start || !pointers.has(event.pointerId)) return;
      pointers.set(event.pointerId, { x: event.clientX, y: event.clientY });
      if (pointers.size === 1 && zoom.scale === 1) return;
      event.stopPropagation();
      show(zoomByPinch(start.zoom, start.fingers, fingersOf([...pointers.values()]), space()));
    },
    up(event: PointerEvent): void {
      if (!pointers.delete(event.pointerId)) return;
      restart();
      if (pointers.size === 0 && zoom.scale > 1) show(clampZoom(zoom, space()), true);
    },
    wheel(event: WheelEvent): void {
      if (event.ctrlKey || event.metaKey) show(zoomByWheel(zoom, event.deltaY, space()));
      else if (zoom.scale === 1) return;
      else show(clampZoom({ ...zoom, x: zoom.x - event.deltaX, y: zoom.y - event.deltaY }, space()));
      event.preventDefault();
    },
  };
}

/** A single finger has a constant distance, so it only moves the image. */
function fingersOf([first, second]: readonly Point[]): Fingers {
  const one = first ?? { x: 0, y: 0 };
  const other = second ?? one;
  return {
    distance: second ? Math.max(1, Math.hypot(one.x - other.x, one.y - other.y)) : 1,
    middle: { x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 },
  };
}
