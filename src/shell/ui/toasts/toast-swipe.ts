import { useRef, type PointerEvent, type PointerEventHandler } from 'react';

const SLOP_PX = { touch: 10, other: 2 };
const DISMISS_PX = 30;

export interface ToastPointerHandlers {
  readonly onPointerDown?: PointerEventHandler<HTMLElement>;
  readonly onPointerMove?: PointerEventHandler<HTMLElement>;
  readonly onPointerUp?: PointerEventHandler<HTMLElement>;
  readonly onPointerCancel?: PointerEventHandler<HTMLElement>;
}

type Direction = 'sideways' | 'up';

interface Swipe {
  readonly startX: number;
  readonly startY: number;
  direction?: Direction;
  x: number;
  y: number;
}

/** The direction of a swipe: sideways or up. "none" means down, which is ignored. */
function planSwipeDirection(dx: number, dy: number, pointerType: string): Direction | 'wait' | 'none' {
  const slop = pointerType === 'touch' ? SLOP_PX.touch : SLOP_PX.other;
  if (Math.abs(dx) <= slop && Math.abs(dy) <= slop) return 'wait';
  if (Math.abs(dx) > Math.abs(dy)) return 'sideways';
  return dy < 0 ? 'up' : 'none';
}

/** Pointer handlers for swiping a toast away. Handlers of the caller run first. */
export function useToastSwipe(
  onDismiss: () => void,
  handlers: ToastPointerHandlers = {},
): Required<ToastPointerHandlers> {
  const swipe = useRef<Swipe | undefined>(undefined);

  const finish = (event: PointerEvent<HTMLElement>, commit: boolean) => {
    const { current } = swipe;
    const element = event.currentTarget;
    swipe.current = undefined;
    if (!current?.direction) return;
    if (element.hasPointerCapture(event.pointerId)) element.releasePointerCapture(event.pointerId);
    swallowNextClick(element);
    const { x, y } = current;
    if (commit && (Math.abs(x) >= DISMISS_PX || -y >= DISMISS_PX)) {
      element.dataset.swipe = 'end';
      element.style.setProperty('--tw-exit-translate-x', `${Math.sign(x) * 100}%`);
      element.style.setProperty('--tw-exit-translate-y', current.direction === 'up' ? '-100%' : '0');
      return onDismiss();
    }
    element.dataset.swipe = 'cancel';
    element.style.removeProperty('--toast-swipe-x');
    element.style.removeProperty('--toast-swipe-y');
  };

  return {
    onPointerDown(event) {
      handlers.onPointerDown?.(event);
      if (event.defaultPrevented || event.button !== 0) return;
      event.preventDefault();
      swipe.current = { startX: event.clientX, startY: event.clientY, x: 0, y: 0 };
    },
    onPointerMove(event) {
      handlers.onPointerMove?.(event);
      const { current } = swipe;
      if (!current) return;
      const [dx, dy] = [event.clientX - current.startX, event.clientY - current.startY];
      const element = event.currentTarget;
      if (!current.direction) {
        const direction = planSwipeDirection(dx, dy, event.pointerType);
        if (direction === 'none') swipe.current = undefined;
        if (direction === 'none' || direction === 'wait') return;
        current.direction = direction;
        element.setPointerCapture(event.pointerId);
      }
      current.x = current.direction === 'sideways' ? dx : 0;
      current.y = current.direction === 'up' ? Math.min(0, dy) : 0;
      element.dataset.swipe = 'move';
      element.style.setProperty('--toast-swipe-x', `${current.x}px`);
      element.style.setProperty('--toast-swipe-y', `${current.y}px`);
    },
    onPointerUp(event) {
      handlers.onPointerUp?.(event);
      finish(event, true);
    },
    onPointerCancel(event) {
      handlers.onPointerCancel?.(event);
      finish(event, false);
    },
  };
}

/** The click at the end of a swipe would press the button under the finger. */
function swallowNextClick(element: HTMLElement): void {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  element.addEventListener('click', swallow, { capture: true, once: true });
  // A swipe that ends outside the toast causes no click, and the next real one must work.
  setTimeout(() => element.removeEventListener('click', swallow, { capture: true }));
}
