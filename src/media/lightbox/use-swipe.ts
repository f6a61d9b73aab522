import { useEffect, useLayoutEffect, useRef, type PointerEvent } from 'react';
import { VIDEO_PLAYER } from '../video/video-attribute.ts';
import { followSwipe, planSwipe, swipeAxis, type Swipe } from './plan-swipe.ts';

const SLIDE_MS = 280;
/** A vertical swipe over `FADE_SHARE` of the height fades the background by `MAX_FADE`. */
const MAX_FADE = 0.6;
const FADE_SHARE = 0.4;

export interface SwipeActions {
  readonly onClose: () => void;
  /** Undefined if there is no further item. */
  readonly onNext?: (() => void) | undefined;
  readonly onPrevious?: (() => void) | undefined;
}

/**
 * Changes pages and closes the viewer by touch. The element gets the CSS variables `--shift-x`, `--shift-y` and
 * `--fade`, so that nothing renders while a finger moves. `page`: index of the visible item.
 */
export function useSwipe(page: number, { onClose, onNext, onPrevious }: SwipeActions) {
  const frame = useRef<HTMLDivElement>(null);
  const start = useRef<{ readonly x: number; readonly y: number; readonly pointerId: number }>(undefined);
  const swipe = useRef<Swipe>(undefined);
  const leaving = useRef<ReturnType<typeof setTimeout>>(undefined);

  const move = (x: number, y: number, fade: number, animated: boolean) => {
    const element = frame.current;
    if (!element) return;
    element.toggleAttribute('data-animated', animated);
    element.style.setProperty('--shift-x', `${x}px`);
    element.style.setProperty('--shift-y', `${y}px`);
    element.style.setProperty('--fade', String(1 - fade));
  };
  useLayoutEffect(() => move(0, 0, 0, false), [page]);
  useEffect(() => () => clearTimeout(leaving.current), []);

  const area = () => ({
    width: frame.current?.clientWidth ?? 0,
    height: frame.current?.clientHeight ?? 0,
    hasPrevious: onPrevious !== undefined,
    hasNext: onNext !== undefined,
  });
  const finish = (last: Swipe | undefined) => {
    const { width, height, ...neighbours } = area();
    const action = last && planSwipe(last, { width, height, ...neighbours });
    if (!last || !action) return move(0, 0, 0, true);
    if (action === 'close') move(0, Math.sign(last.dy) * height, 1, true);
    else move(action === 'next' ? -width : width, 0, 0, true);
    leaving.current = setTimeout(() => {
      leaving.current = undefined;
      if (action === 'close') onClose();
      else if (action === 'next') onNext?.();
      else onPrevious?.();
    }, SLIDE_MS);
  };

  return {
    ref: frame,
    onPointerDown(event: PointerEvent) {
      if (event.pointerType !== 'touch' || leaving.current !== undefined) return;
      // Ignores a second finger, and videos, which have their own gestures. Menus are inside the viewer only for React,
      // not in the DOM.
      const isOurs = event.isPrimary && mayStartSwipe(event.target, event.currentTarget);
      if (!isOurs && swipe.current) move(0, 0, 0, true);
      start.current = isOurs ? { x: event.clientX, y: event.clientY, pointerId: event.pointerId } : undefined;
      swipe.current = undefined;
    },
    onPointerMove(event: PointerEvent) {
      const from = start.current;
      if (from?.pointerId !== event.pointerId) return;
      const [dx, dy] = [event.clientX - from.x, event.clientY - from.y];
      const axis = swipe.current?.axis ?? swipeAxis(dx, dy);
      if (!axis) return;
      swipe.current = { axis, dx, dy };
      const space = area();
      const pulled = axis === 'vertical' ? dy : 0;
      const fade = MAX_FADE * Math.min(1, Math.abs(pulled) / (FADE_SHARE * space.height));
      move(followSwipe(swipe.current, space), pulled, fade, false);
    },
    onPointerUp(event: PointerEvent) {
      if (start.current?.pointerId !== event.pointerId) return;
      start.current = undefined;
      finish(swipe.current);
      swipe.current = undefined;
    },
    onPointerCancel() {
      if (!start.current) return;
      start.current = undefined;
      swipe.current = undefined;
      finish(undefined);
    },
  };
}

const mayStartSwipe = (target: EventTarget, viewer: Element): boolean =>
  target instanceof Element && viewer.contains(target) && !target.closest(`[${VIDEO_PLAYER}]`);
