import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import {
  overlayOpacity,
  pickReleaseSnap,
  releaseSpeed,
  sheetExpansion,
  sheetSnaps,
  splitDragDelta,
  type SheetSnap,
  type SheetSnaps,
  type TouchSample,
} from './sheet-rules.ts';

export const SETTLE_MS = 320;
export const CLOSE_MS = 240;
/** The distance after which the direction of a drag is known. */
const SLOP_PX = 6;
const KEPT_SAMPLES = 6;

/**
 * Moves the panel of a bottom sheet without rendering React. Sets two CSS variables for its content: `--sheet-offset`,
 * the distance below full height, and `--sheet-x`, from 0 at the half-open position to 1 at full height.
 */
export class SheetMotion {
  readonly #panel: HTMLElement;
  readonly #overlay: HTMLElement;
  #snaps: SheetSnaps;
  #offset: number;
  #frame = 0;

  constructor(panel: HTMLElement, overlay: HTMLElement) {
    this.#panel = panel;
    this.#overlay = overlay;
    this.#snaps = sheetSnaps(panel.offsetHeight);
    this.#offset = this.#snaps.closed;
    this.#apply(this.#offset);
  }

  /** Call this when the window has been resized. */
  fit(snap: SheetSnap): void {
    this.stop();
    this.#snaps = sheetSnaps(this.#panel.offsetHeight);
    this.#apply(this.#snaps[snap]);
  }

  glide(snap: SheetSnap, durationMs: number, onArrived?: () => void): void {
    this.stop();
    const from = this.#offset;
    const way = this.#snaps[snap] - from;
    if (Math.abs(way) <= 0.5 || isReducedMotion()) {
      this.#apply(this.#snaps[snap]);
      onArrived?.();
      return;
    }
    let startMs: number | undefined;
    const step = (ms: number) => {
      startMs ??= ms;
      const part = Math.min(1, (ms - startMs) / durationMs);
      this.#apply(from + way * (1 - (1 - part) ** 5));
      if (part < 1) this.#frame = requestAnimationFrame(step);
      else onArrived?.();
    };
    this.#frame = requestAnimationFrame(step);
  }

  stop(): void {
    cancelAnimationFrame(this.#frame);
  }

  /**
   * Lets one finger drag the sheet. Inside an element with `data-sheet-scroll`, a touch moves the sheet or scrolls, and
   * can switch between them; inside `data-sheet-no-drag` it never moves the sheet.
   */
  followTouches(onLetGo: (snap: SheetSnap) => void): Release {
    let touch: Touched | undefined;
    const begin = ({ target, timeStamp, touches }: TouchEvent) => {
      const [finger] = touches;
      const element = target as Element;
      // A second finger pauses the drag; the sheet settles at the next release.
      if (touches.length > 1 && touch?.mode === 'sheet') return;
      touch = undefined;
      if (!finger || touches.length > 1 || element.closest('[data-sheet-no-drag]')) return;
      const { clientX: x, clientY: y } = finger;
      const scroller = element.closest<HTMLElement>('[data-sheet-scroll]');
      touch = { mode: 'pending', x, y, lastY: y, scroller, samples: [{ y, ms: timeStamp }] };
    };
    const move = (event: TouchEvent) => {
      const [finger] = event.touches;
      if (!touch || !finger || event.touches.length > 1) return;
      const { clientX: x, clientY: y } = finger;
      const dy = y - touch.lastY;
      touch.lastY = y;
      touch.samples = [...touch.samples, { y, ms: event.timeStamp }].slice(-KEPT_SAMPLES);
      const isOurs = this.#mayTake(dy, touch.scroller);
      if (touch.mode === 'pending') {
        const [across, along] = [Math.abs(x - touch.x), Math.abs(y - touch.y)];
        if (across < SLOP_PX && along < SLOP_PX) {
          if (isOurs && event.cancelable) event.preventDefault();
          return;
        }
        if (across > along) {
          touch = undefined; // The touch belongs to content that moves sideways.
          return;
        }
        touch.mode = isOurs ? 'sheet' : 'scroll';
        if (isOurs) this.stop();
      } else if (touch.mode === 'scroll' && isOurs && event.cancelable) {
        touch.mode = 'sheet';
        this.stop();
      }
      if (touch.mode === 'scroll') return;
      if (event.cancelable) event.preventDefault();
      this.#pull(dy, touch.scroller);
    };
    const end = ({ timeStamp }: TouchEvent) => {
      if (touch?.mode === 'sheet') {
        onLetGo(pickReleaseSnap(this.#offset, releaseSpeed(touch.samples, timeStamp), this.#snaps));
      }
      touch = undefined;
    };
    const stop = new AbortController();
    const { signal } = stop;
    this.#panel.addEventListener('touchstart', begin, { passive: true, signal });
    this.#panel.addEventListener('touchmove', move, { passive: false, signal });
    this.#panel.addEventListener('touchend', end, { passive: true, signal });
    this.#panel.addEventListener('touchcancel', end, { passive: true, signal });
    return () => stop.abort();
  }

  #mayTake = (dy: number, scroller: HTMLElement | null): boolean =>
    !scroller || this.#offset > 0.5 || (dy > 0 && scroller.scrollTop <= 0);

  #pull(dy: number, scroller: HTMLElement | null): void {
    const before = scroller?.scrollTop ?? 0;
    const { offset, scrollTop } = splitDragDelta(dy, this.#offset, before, this.#snaps);
    if (scroller && scrollTop !== before) scroller.scrollTop = scrollTop;
    this.#apply(offset);
  }

  #apply(offset: number): void {
    this.#offset = offset;
    const { style } = this.#panel;
    style.transform = `translate3d(0, ${offset}px, 0)`;
    style.setProperty('--sheet-offset', `${offset}px`);
    style.setProperty('--sheet-x', String(sheetExpansion(offset, this.#snaps)));
    this.#overlay.style.opacity = String(overlayOpacity(offset, this.#snaps));
  }
}

interface Touched {
  /** Not yet known; moves the sheet; or scrolls the content. */
  mode: 'pending' | 'sheet' | 'scroll';
  readonly x: number;
  readonly y: number;
  lastY: number;
  readonly scroller: HTMLElement | null;
  samples: readonly TouchSample[];
}
