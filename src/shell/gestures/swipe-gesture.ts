// Recognises a horizontal one-finger drag. Only reports distances; the owner moves the element.
import { steadyMs, every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { cancelOtherGestures, isPointerClaimed, isSyntheticPointerCancel } from './pointer-claims.ts';
import { addSwipeSample, isSwipeCommitted, planSwipeStart, swipeVelocity, type SwipeSample } from './swipe-rules.ts';
import { isZoomedIn } from './zoomed-in.ts';

const STALL_MS = 3_000;
const STALL_CHECK_MS = 500;

export interface SwipeGestureEvents {
  /** "open" is a drag to the right, "close" one to the left. */
  readonly direction: 'open' | 'close';
  isEnabled(): boolean;
  onDragMove(distance: number): void;
  onRelease(velocity: number, committed: boolean): void;
  /** The drag ended without a release: the touch was cancelled, the page was hidden, or nothing moved for too long. */
  onCancel(): void;
}

interface Tracking {
  readonly pointerId: number;
  readonly startX: number;
  readonly startY: number;
  readonly width: number;
  samples: SwipeSample[];
  dragging: boolean;
  distance: number;
  movedMs: number;
  end: Release;
}

/** The owner of the element must release it. `cancel` aborts a drag in progress. */
export function watchSwipe(element: HTMLElement, events: SwipeGestureEvents): { cancel(): void; release: Release } {
  const sign = events.direction === 'open' ? 1 : -1;
  let tracking: Tracking | undefined;

  function reset(): Tracking | undefined {
    const ended = tracking;
    tracking = undefined;
    ended?.end();
    return ended;
  }
  function cancel(): void {
    if (reset()?.dragging) events.onCancel();
  }

  function onDown(event: PointerEvent): void {
    cancel();
    // Two fingers zoom.
    if (!event.isPrimary || isZoomedIn()) return;
    if (!events.isEnabled() || event.pointerType === 'mouse') return;
    const { target } = event;
    if (!(target instanceof Element) || !element.contains(target)) return;
    if (target.closest('input[type="range"]')) return;
    if (events.direction === 'open' && isScrolledSideways(target, element)) return;
    const nowMs = steadyMs();
    tracking = {
      pointerId: event.pointerId,
      startX: event.clientX,
      startY: event.clientY,
      width: element.offsetWidth || 1,
      samples: [{ atMs: nowMs, dx: 0 }],
      dragging: false,
      distance: 0,
      movedMs: nowMs,
      end: watchInterruptions(),
    };
  }

  function onMove(event: PointerEvent): void {
    if (!tracking || event.pointerId !== tracking.pointerId) return;
    const dx = (event.clientX - tracking.startX) * sign;
    if (!tracking.dragging) {
      const intent = isPointerClaimed(event.pointerId) ? 'ignore' : planSwipeStart(dx, event.clientY - tracking.startY);
      if (intent === 'ignore') reset();
      if (intent !== 'drag') return;
      tracking.dragging = true;
      cancelOtherGestures(event.target, element, event.pointerId, event.pointerType);
      element.setPointerCapture(event.pointerId);
    }
    event.preventDefault();
    tracking.movedMs = steadyMs();
    tracking.samples = addSwipeSample(tracking.samples, { atMs: tracking.movedMs, dx });
    tracking.distance = Math.min(tracking.width, Math.max(0, dx));
    events.onDragMove(tracking.distance);
  }

  function onUp(event: PointerEvent): void {
    if (!tracking || event.pointerId !== tracking.pointerId) return;
    const { dragging, distance, width, samples } = tracking;
    reset();
    if (!dragging) return;
    const velocity = swipeVelocity(samples, steadyMs());
    events.onRelease(velocity, isSwipeCommitted(distance, width, velocity));
  }

  function onPointerCancel(event: PointerEvent): void {
    if (!isSyntheticPointerCancel() && event.pointerId === tracking?.pointerId) cancel();
  }

  function onTouchMove(event: TouchEvent): void {
    if (tracking?.dragging && event.cancelable) event.preventDefault();
  }

  function watchInterruptions(): Release {
    const onWindowEnd = (event: PointerEvent) => {
      if (tracking?.dragging && event.pointerId === tracking.pointerId && !isSyntheticPointerCancel()) cancel();
    };
    const onHidden = () => {
      if (document.hidden) cancel();
    };
    const stopTimer = every(STALL_CHECK_MS, () => {
      if (tracking?.dragging && steadyMs() - tracking.movedMs > STALL_MS) cancel();
    });
    const stopAppState = onAppStateChange(cancel);
    element.addEventListener('touchmove', onTouchMove, { passive: false });
    window.addEventListener('pointerup', onWindowEnd);
    window.addEventListener('pointercancel', onWindowEnd);
    window.addEventListener('pagehide', cancel);
    document.addEventListener('visibilitychange', onHidden);
    return () => {
      stopTimer();
      stopAppState();
      element.removeEventListener('touchmove', onTouchMove);
      window.removeEventListener('pointerup', onWindowEnd);
      window.removeEventListener('pointercancel', onWindowEnd);
      window.removeEventListener('pagehide', cancel);
      document.removeEventListener('visibilitychange', onHidden);
    };
  }

  element.addEventListener('pointerdown', onDown);
  element.addEventListener('pointermove', onMove);
  element.addEventListener('pointerup', onUp);
  element.addEventListener('pointercancel', onPointerCancel);
  return {
    cancel,
    release() {
      reset();
      element.removeEventListener('pointerdown', onDown);
      element.removeEventListener('pointermove', onMove);
      element.removeEventListener('pointerup', onUp);
      element.removeEventListener('pointercancel', onPointerCancel);
    },
  };
}

/** Elements that are scrolled to the right keep the swipe, which scrolls them back. */
function isScrolledSideways(from: Element, upTo: Element): boolean {
  for (let box: Element | null = from; box && box !== upTo; box = box.parentElement) {
    if (box.scrollLeft <= 0 || box.scrollWidth <= box.clientWidth) continue;
    const { overflowX } = getComputedStyle(box);
    if (overflowX === 'auto' || overflowX === 'scroll') return true;
  }
  return false;
}
