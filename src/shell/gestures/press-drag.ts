// The gesture engine for lists with movable rows. Moving a mouse or holding a finger picks up a row; moving a finger
// pans the list, so that scrolling and dragging don't compete for a touch.
import type { Release } from '#src/core/contracts/release.ts';
import { closeOpenMenu } from './close-open-menu.ts';
import { hapticImpact } from './haptics.ts';
import { holdTimeout } from './hold-timeout.ts';
import { openContextMenuAt } from './open-context-menu.ts';
import { cancelOtherGestures, claimPointer, isSyntheticPointerCancel } from './pointer-claims.ts';
import {
  addPanSample,
  CLICK_SUPPRESSION_MS,
  edgeScrollStep,
  FAST_FLING,
  HOLD_MS,
  MENU_SLOP_PX,
  momentumStep,
  MOVED_SLOP_PX,
  planPressMove,
  releaseVelocity,
  type PanSample,
} from './press-drag-rules.ts';

export interface PressDragOptions<Item> {
  onPickup(item: Item, x: number, y: number): void;
  /** The pointer has moved, or the list has scrolled under it. */
  onAim(item: Item, x: number, y: number): void;
  onDrop(item: Item): void;
  onAbort(): void;
  onContainerScroll?(): void;
  /** Which pointers pick up a row by moving; otherwise a finger has to be held first. */
  readonly pickupOnMove?: 'mouse' | 'all';
  /** "menu" leaves touches to the row's own menu, except on the armed row. */
  readonly touchHold?: 'drag' | 'menu';
  /** Holding a finger opens the row's menu; moving on from there starts dragging. */
  readonly heldTouchOpensMenu?: boolean;
}

export interface PressDragState<Item> {
  /** The item being dragged. */
  readonly source: Item | undefined;
  /** The item that the next press picks up as soon as it moves. */
  readonly armed: Item | undefined;
}

interface Press<Item> {
  readonly item: Item | undefined;
  readonly pointerId: number;
  readonly pointerType: string;
  readonly target: EventTarget | null;
  readonly startX: number;
  readonly startY: number;
  readonly pickupOnMove: boolean;
  phase: 'pressed' | 'panning' | 'dragging' | 'menu';
  x: number;
  y: number;
  moved: boolean;
  menuOpened: boolean;
  samples: PanSample[];
  readonly releases: Release[];
}

export function createPressDrag<Item>(
  initialOptions: PressDragOptions<Item>,
  onState: (state: PressDragState<Item>) => void,
) {
  let options = initialOptions;
  let state: PressDragState<Item> = { source: undefined, armed: undefined };
  let container: HTMLElement | undefined;
  let press: Press<Item> | undefined;
  let velocity = 0;
  let momentumFrame = 0;
  /** The pointer whose press has stopped a fast-moving list. */
  let stoppingPointer: number | undefined;
  let clicksFromMs = 0;
  let lastPressEvent: Event | undefined;
  let stopWatchingArmed: Release | undefined;

  const update = (change: Partial<PressDragState<Item>>) => {
    state = { ...state, ...change };
    onState(state);
  };
  const suppressClicks = () => (clicksFromMs = performance.now() + CLICK_SUPPRESSION_MS);

  function disarm(): void {
    stopWatchingArmed?.();
    stopWatchingArmed = undefined;
    if (state.armed !== undefined) update({ armed: undefined });
  }

  function arm(item: Item): void {
    disarm();
    update({ armed: item });
    // Rows report a press before the event reaches the window, so any other event here is a press elsewhere.
    const onPointerDown = (event: Event) => event !== lastPressEvent && disarm();
    window.addEventListener('pointerdown', onPointerDown);
    stopWatchingArmed = () => window.removeEventListener('pointerdown', onPointerDown);
  }

  function begin(event: PointerEvent, item: Item | undefined): void {
    if (event.pointerType === 'mouse' && event.button !== 0) return;
    if (press && press.pointerId !== event.pointerId) return; // Ignores a second finger.
    if (press) cancel();
    lastPressEvent = event;
    const armed = item !== undefined && item === state.armed;
    if (!armed) disarm();
    const { pickupOnMove = 'mouse', touchHold = 'drag' } = options;
    const byMouse = event.pointerType === 'mouse';
    if (touchHold === 'menu' && !byMouse && !armed && item !== undefined) return;
    const next: Press<Item> = {
      item,
      pointerId: event.pointerId,
      pointerType: event.pointerType,
      target: event.target,
      startX: event.clientX,
      startY: event.clientY,
      pickupOnMove: item !== undefined && (byMouse || pickupOnMove === 'all' || armed),
      phase: 'pressed',
      x: event.clientX,
      y: event.clientY,
      moved: false,
      menuOpened: false,
      samples: [],
      releases: [],
    };
    press = next;
    next.releases.push(listen());
    if (item !== undefined && !armed) next.releases.push(holdTimeout(() => held(next), HOLD_MS));
  }

  function listen(): Release {
    const ours = (handle: (event: PointerEvent) => void) => (event: PointerEvent) =>
      event.pointerId === press?.pointerId && handle(event);
    const [onMove, onUp, onCancel] = [ours(move), ours(up), ours(cancel)];
    window.addEventListener('pointermove', onMove, { capture: true, passive: false });
    window.addEventListener('pointerup', onUp);
    window.addEventListener('pointercancel', onCancel);
    window.addEventListener('contextmenu', holdBackMenu, { capture: true });
    window.addEventListener('dragstart', preventDefault, { capture: true });
    return () => {
      window.removeEventListener('pointermove', onMove, { capture: true });
      window.removeEventListener('pointerup', onUp);
      window.removeEventListener('pointercancel', onCancel);
      window.removeEventListener('contextmenu', holdBackMenu, { capture: true });
      window.removeEventListener('dragstart', preventDefault, { capture: true });
    };
  }

  function holdBackMenu(event: Event): void {
    if (!event.isTrusted || (press?.phase !== 'dragging' && press?.phase !== 'menu')) return;
    event.preventDefault();
    event.stopPropagation();
  }

  function held(current: Press<Item>): void {
    if (current !== press || current.phase !== 'pressed') return;
    if (options.heldTouchOpensMenu && current.pointerType !== 'mouse') openMenu(current);
    else pickUp(current);
  }

  function openMenu(current: Press<Item>): void {
    current.phase = 'menu';
    takeOver(current);
    current.menuOpened = openContextMenuAt(current.target, current.x, current.y);
    hapticImpact('medium');
  }

  function pickUp(current: Press<Item>): void {
    const { item } = current;
    if (item === undefined) return;
    const fromMenu = current.phase === 'menu';
    current.phase = 'dragging';
    if (!fromMenu) takeOver(current);
    document.documentElement.toggleAttribute('data-grabbing', true);
    current.releases.push(() => document.documentElement.removeAttribute('data-grabbing'));
    window.addEventListener('keydown', cancelByKey, { capture: true });
    current.releases.push(() => window.removeEventListener('keydown', cancelByKey, { capture: true }));
    update({ source: item });
    options.onPickup(item, current.x, current.y);
    if (current.pointerType === 'mouse' || !options.heldTouchOpensMenu) hapticImpact('medium');
    current.releases.push(scrollAtEdges(current, item));
  }

  function takeOver(current: Press<Item>): void {
    current.releases.push(claimPointer(current.pointerId));
    if (current.pointerType !== 'mouse') {
      cancelOtherGestures(current.target, null, current.pointerId, current.pointerType);
    }
  }

  function scrollAtEdges(current: Press<Item>, item: Item): Release {
    const step = () => {
      frame = requestAnimationFrame(step);
      if (!container || !scrollBy(container, edgeScrollStep(current.y, scrollBoxOf(container)))) return;
      options.onContainerScroll?.();
      options.onAim(item, current.x, current.y);
    };
    let frame = requestAnimationFrame(step);
    return () => cancelAnimationFrame(frame);
  }

  function move(event: PointerEvent): void {
    const current = press;
    if (!current) return;
    const [dx, dy] = [event.clientX - current.startX, event.clientY - current.startY];
    const scrolled = event.clientY - current.y;
    current.x = event.clientX;
    current.y = event.clientY;
    current.moved ||= Math.hypot(dx, dy) > MOVED_SLOP_PX;
    if (current.phase === 'pressed') {
      const outcome = planPressMove(dx, dy, current.pickupOnMove);
      if (outcome === 'pickup') pickUp(current);
      else if (outcome === 'leave') end();
      else if (outcome === 'pan') startPan(current, event.timeStamp);
    } else if (current.phase === 'panning') {
      if (container) scrollBy(container, -scrolled);
      current.samples = addPanSample(current.samples, { timeMs: event.timeStamp, y: current.y });
    } else if (current.phase === 'menu') {
      event.preventDefault();
      if (Math.hypot(dx, dy) <= MENU_SLOP_PX) return event.stopPropagation();
      closeOpenMenu();
      pickUp(current);
    } else if (current.item !== undefined) {
      event.preventDefault();
      options.onAim(current.item, current.x, current.y);
    }
  }

  function startPan(current: Press<Item>, timeMs: number): void {
    current.phase = 'panning';
    current.samples = [{ timeMs, y: current.y }];
    current.releases.push(claimPointer(current.pointerId));
  }

  function up(event: PointerEvent): void {
    const current = press;
    if (!current) return;
    end();
    if (current.phase === 'panning') runOn(releaseVelocity(current.samples, event.timeStamp));
    if (current.phase === 'menu' && current.menuOpened) suppressClicks();
    if (current.phase !== 'dragging' || current.item === undefined) return;
    if (!current.moved) return options.onAbort();
    suppressClicks();
    try {
      options.onDrop(current.item);
    } catch (error) {
      console.error('Failed to apply drop:', error);
    }
  }

  function cancel(): void {
    if (isSyntheticPointerCancel()) return;
    const dragging = press?.phase === 'dragging';
    end();
    if (dragging) options.onAbort();
  }

  function cancelByKey(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    cancel();
    // The pointer is still down; releasing it must not cause a click.
    window.addEventListener('pointerup', suppressClicks, { once: true });
  }

  function end(): void {
    const current = press;
    press = undefined;
    for (const release of current?.releases ?? []) release();
    if (current?.item !== undefined && current.item === state.armed) disarm();
    if (state.source !== undefined) update({ source: undefined });
  }

  function runOn(startVelocity: number): void {
    velocity = startVelocity;
    let lastMs: number | undefined;
    const step = (timeMs: number) => {
      const run = momentumStep(velocity, timeMs - (lastMs ?? timeMs));
      lastMs = timeMs;
      velocity = run.velocity;
      const moved = container !== undefined && scrollBy(container, run.distance);
      // Stops when the list has reached its end.
      if (!moved && Math.abs(run.distance) >= 1) velocity = 0;
      if (velocity !== 0) momentumFrame = requestAnimationFrame(step);
    };
    if (velocity !== 0) momentumFrame = requestAnimationFrame(step);
  }

  function stopMomentum(event: PointerEvent): void {
    cancelAnimationFrame(momentumFrame);
    const fast = Math.abs(velocity) >= FAST_FLING;
    velocity = 0;
    if (!fast) return;
    const { pointerId } = event;
    stoppingPointer = pointerId;
    const released = (later: PointerEvent) => {
      if (later.pointerId !== pointerId || isSyntheticPointerCancel()) return;
      window.removeEventListener('pointerup', released);
      window.removeEventListener('pointercancel', released);
      if (stoppingPointer === pointerId) stoppingPointer = undefined;
      suppressClicks();
    };
    window.addEventListener('pointerup', released);
    window.addEventListener('pointercancel', released);
  }

  /** Prevents native scrolling while a gesture owns the touch. */
  const holdBackScrolling = (event: TouchEvent) => {
    if (press && event.cancelable) event.preventDefault();
  };

  function attachPanSurface(element: HTMLElement): Release {
    element.addEventListener('touchmove', holdBackScrolling, { passive: false });
    return () => element.removeEventListener('touchmove', holdBackScrolling);
  }

  function attachContainer(element: HTMLElement): Release {
    container = element;
    const releaseSurface = attachPanSurface(element);
    element.addEventListener('pointerdown', stopMomentum, { capture: true });
    return () => {
      releaseSurface();
      element.removeEventListener('pointerdown', stopMomentum, { capture: true });
      if (container === element) container = undefined;
    };
  }

  return {
    /** Replaces the options. */
    configure: (next: PressDragOptions<Item>) => void (options = next),
    attachContainer,
    attachPanSurface,
    arm,
    disarm,
    begin,
    /**
     * Pans from the empty area of the list. Returns true if the touch has stopped a fast-moving list and must have no
     * other effect.
     */
    panFrom: (event: PointerEvent): boolean => {
      if (event.pointerType !== 'touch') return false;
      begin(event, undefined);
      return stoppingPointer === event.pointerId;
    },
    /** Click handlers of rows call this first. */
    shouldSuppressClick: () => stoppingPointer !== undefined || performance.now() < clicksFromMs,
    release: () => {
      cancelAnimationFrame(momentumFrame);
      end();
      disarm();
    },
  };
}

/** Prevents the browser's own dragging of links and images. */
function preventDefault(event: Event): void {
  event.preventDefault();
}

function scrollBoxOf(element: HTMLElement) {
  const { top, height } = element.getBoundingClientRect();
  return { top, height, scrollTop: element.scrollTop, scrollHeight: element.scrollHeight };
}

/** Returns whether the list has scrolled. */
function scrollBy(element: HTMLElement, distance: number): boolean {
  const before = element.scrollTop;
  if (distance !== 0) element.scrollTop = before + distance;
  return element.scrollTop !== before;
}
