// The reader's scroll position within the rendered rows, and the functions that preserve it.
import { steadyMs } from '#src/core/clock.ts';
import { EVENT_ID, SCROLL_ANCHOR } from '../../dom-attributes.ts';
import { offsetFromCentre } from './flash-message-highlight.ts';
import {
  captureScrollAnchor,
  clampedScrollTop,
  distanceFromBottom,
  restoreScrollAnchor,
  type FindFold,
  type ScrollAnchor,
} from './scroll-anchor.ts';

/** A view at most this far from the newest message is pinned: it follows new messages. */
const PINNED_PX = 60;
/** Added to the distance while newer messages exist that aren't rendered. */
const UNDRAWN_PX = 1_000_000;
/** How long the target of a jump is kept in the middle while images around it load. */
const HOLD_MS = 5_000;
const MIN_MOVE_PX = 0.5;
/** How long after a press scrolling may be the reader's own. */
const PRESS_MS = 1_000;

/** Passed instead of a message id, this stands for the unread divider. No id can equal it. */
export const UNREAD_DIVIDER_TARGET = '\0unread-divider';

export function findTimelineElement(content: Element, target: string): HTMLElement | undefined {
  const isUnread = target === UNREAD_DIVIDER_TARGET;
  const [attribute, value] = isUnread ? [SCROLL_ANCHOR, 'unread-divider'] : [EVENT_ID, target];
  return content.querySelector<HTMLElement>(`[${attribute}="${CSS.escape(value)}"]`) ?? undefined;
}

export class ViewPosition {
  readonly area: HTMLElement;
  readonly content: Element;
  readonly #isEndDrawn: () => boolean;
  readonly #foldOf: FindFold | undefined;
  /** How far the reader has scrolled away from the newest message. */
  #gapPx = 0;
  /** The scroll position for which the gap and the anchor were measured. */
  #seenTopPx = 0;
  /** The scroll range at that time. */
  #seenRangePx = 0;
  /** The scroll position at the last scroll event, adjusted by every scroll of our own. */
  #eventTopPx: number;
  #anchor: ScrollAnchor | undefined;
  #hold: { readonly target: string; readonly untilMs: number } | undefined;
  /** The element that the reader has pressed, until the next scroll. */
  #pressed: Node | null = null;
  #pressedMs = -PRESS_MS;

  constructor(area: HTMLElement, content: Element, isEndDrawn: () => boolean, foldOf?: FindFold) {
    this.area = area;
    this.content = content;
    this.#isEndDrawn = isEndDrawn;
    this.#foldOf = foldOf;
    this.#noteSeen();
    this.#eventTopPx = this.topPx;
  }

  get gapPx(): number {
    return this.#gapPx;
  }

  get isPinned(): boolean {
    return this.#gapPx <= PINNED_PX;
  }

  get topPx(): number {
    return clampedScrollTop(this.area);
  }

  /** Distance to the last rendered row. */
  get bottomPx(): number {
    return distanceFromBottom(this.area);
  }

  /** Distance to the newest message. If that isn't rendered, it counts as far away. */
  get farPx(): number {
    return this.bottomPx + (this.#isEndDrawn() ? 0 : UNDRAWN_PX);
  }

  /** Records the rows at the top of the view as the new anchor. A pinned view has none: it keeps its bottom instead. */
  capture(): void {
    this.catchUp();
    if (this.isPinned) this.#anchor = undefined;
    // While the content bounces back from overscrolling, positions are meaningless.
    else if (this.area.scrollTop === this.topPx) {
      this.#anchor = captureScrollAnchor(this.area, this.content, this.#anchor);
    }
  }

  /** Accounts for scrolling whose event hasn't arrived yet. */
  catchUp(): void {
    this.#discountPull();
    const movedPx = this.topPx - this.#seenTopPx;
    this.#noteSeen();
    if (movedPx === 0) return;
    this.#gapPx = Math.max(0, this.#gapPx - movedPx);
    this.#anchor = this.#anchor?.map((row) => ({ ...row, offsetPx: row.offsetPx - movedPx }));
  }

  /**
   * Scrolls the anchor back into position; false if the view is pinned. If no anchored row is left, the rows that are
   * now in view become the anchor.
   */
  restore(): boolean {
    if (this.isPinned) return false;
    const anchor = this.#anchor;
    const restore = () => !!anchor && restoreScrollAnchor(this.area, this.content, anchor, this.#foldOf, this.#pressed);
    const isRestored = this.#move(restore);
    if (!isRestored) {
      this.#anchor = undefined;
      this.capture();
    }
    return true;
  }

  keepBottom(): void {
    if (!this.isPinned) return;
    this.#anchor = undefined;
    this.#scrollTo(this.area.scrollHeight - this.area.clientHeight - this.#gapPx);
  }

  /** Follow the newest message from now on, even if its row isn't rendered yet. */
  pin(): void {
    this.#gapPx = 0;
    this.#anchor = undefined;
  }

  scrollToBottom(): void {
    this.pin();
    this.endHold();
    this.#scrollTo(this.area.scrollHeight);
  }

  measureGap(): void {
    this.#noteSeen();
    this.#gapPx = this.farPx;
  }

  /** Call this after a scroll event. Returns the direction in which the reader scrolled. */
  followScroll(): 'up' | 'down' | undefined {
    this.#discountPull();
    const movedPx = this.topPx - this.#eventTopPx;
    this.#noteSeen();
    this.#eventTopPx = this.topPx;
    // New rows at the bottom also widen the gap, but only scrolling up unpins the view.
    const gapPx = this.farPx;
    if (movedPx < 0 || gapPx <= this.#gapPx) this.#gapPx = gapPx;
    this.capture();
    if (movedPx === 0) return undefined;
    this.#pressed = null;
    return movedPx < 0 ? 'up' : 'down';
  }

  /** Keeps a target in the middle of the view for a while. */
  hold(target: string): void {
    this.#anchor = undefined;
    this.#hold = { target, untilMs: steadyMs() + HOLD_MS };
    this.recentre();
  }

  readonly endHold = (): void => {
    this.#hold = undefined;
  };

  readonly notePress = ({ target }: Event): void => {
    this.endHold();
    this.#pressed = target as Node;
    this.#pressedMs = steadyMs();
  };

  /** The press was a click, not a scroll gesture. Content that it changes can move the view like any other change. */
  readonly noteClick = (): void => {
    this.#pressedMs = -PRESS_MS;
  };

  get heldTarget(): string | undefined {
    return this.#hold && steadyMs() < this.#hold.untilMs ? this.#hold.target : undefined;
  }

  /** Scrolls the held target back to the middle; false if there is none. */
  recentre(): boolean {
    if (this.#hold && steadyMs() >= this.#hold.untilMs) this.endHold();
    const element = this.#hold && findTimelineElement(this.content, this.#hold.target);
    if (!element) return false;
    const offsetPx = offsetFromCentre(element, this.area);
    if (Math.abs(offsetPx) >= MIN_MOVE_PX) this.#scrollTo(this.area.scrollTop + offsetPx);
    this.measureGap();
    this.capture();
    return true;
  }

  #scrollTo(topPx: number): void {
    this.#move(() => (this.area.scrollTop = topPx));
  }

  /** Scrolls by the app must not count as scrolling by the reader. */
  #move<Result>(scroll: () => Result): Result {
    const before = this.topPx;
    const result = scroll();
    this.#noteSeen();
    this.#eventTopPx += this.topPx - before;
    return result;
  }

  #noteSeen(): void {
    this.#seenTopPx = this.topPx;
    this.#seenRangePx = this.#rangePx;
  }

  get #rangePx(): number {
    return this.area.scrollHeight - this.area.clientHeight;
  }

  /**
   * When the content becomes shorter, the browser moves the view to its end. That isn't scrolling by the reader either.
   */
  #discountPull(): void {
    const movedPx = this.topPx - this.#seenTopPx;
    if (movedPx >= 0 || (this.bottomPx >= 1 && !this.#isLeftBehind(movedPx))) return;
    this.#seenTopPx += movedPx;
    this.#eventTopPx += movedPx;
  }

  /**
   * Whether the browser moved the view and the content has grown again since. Scripts that scroll to something out of
   * view while the content changes move it further than this.
   */
  #isLeftBehind(movedPx: number): boolean {
    const isPressed = steadyMs() - this.#pressedMs < PRESS_MS;
    const isResized = this.#rangePx !== this.#seenRangePx;
    return this.isPinned && isResized && !isPressed && -movedPx < this.area.clientHeight / 2;
  }
}
