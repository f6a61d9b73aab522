// Where the reader is in the rows that are drawn, and the ways to stay there.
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

/** A view that is at most this far from the newest message follows it. */
const PINNED_PX = 60;
/** Added while newer messages exist that aren't drawn. */
const UNDRAWN_PX = 1_000_000;
/** So long a jump's target stays in the middle while pictures around it load. */
const HOLD_MS = 5_000;
const MIN_MOVE_PX = 0.5;
/** So long after a press the reader may be scrolling. */
const PRESS_MS = 1_000;

/** Names the unread divider where a message id is expected; no id can equal it. */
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
  /** How far the reader has left the newest message. */
  #gapPx = 0;
  /** The scroll top for which the gap and the anchor hold. */
  #seenTopPx = 0;
  /** How far the content could be scrolled then. */
  #seenRangePx = 0;
  /** At the last scroll event, moved along with every move of our own. */
  #eventTopPx: number;
  #anchor: ScrollAnchor | undefined;
  #hold: { readonly target: string; readonly untilMs: number } | undefined;
  /** Until the reader scrolls on. */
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

  /** Down to the last row that is drawn. */
  get bottomPx(): number {
    return distanceFromBottom(this.area);
  }

  /** Down to the newest message. Ones that aren't drawn count as far away. */
  get farPx(): number {
    return this.bottomPx + (this.#isEndDrawn() ? 0 : UNDRAWN_PX);
  }

  /** From here on the rows at the top of the view keep their place. A pinned view keeps its bottom instead. */
  capture(): void {
    this.catchUp();
    if (this.isPinned) this.#anchor = undefined;
    // While the content springs back from beyond its end, nothing stands where it belongs.
    else if (this.area.scrollTop === this.topPx) {
      this.#anchor = captureScrollAnchor(this.area, this.content, this.#anchor);
    }
  }

  /** Takes in what the reader has scrolled while its event is still on the way. */
  catchUp(): void {
    this.#discountPull();
    const movedPx = this.topPx - this.#seenTopPx;
    this.#noteSeen();
    if (movedPx === 0) return;
    this.#gapPx = Math.max(0, this.#gapPx - movedPx);
    this.#anchor = this.#anchor?.map((row) => ({ ...row, offsetPx: row.offsetPx - movedPx }));
  }

  /** False when the view is pinned. Where none of the kept rows is left, the reader's place is what now stands there. */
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

  /** The way to the newest message, also when its row is still to be drawn. */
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

  /** After a scroll event: whether the reader went up or down. */
  followScroll(): 'up' | 'down' | undefined {
    this.#discountPull();
    const movedPx = this.topPx - this.#eventTopPx;
    this.#noteSeen();
    this.#eventTopPx = this.topPx;
    // New rows at the bottom make the gap larger too, but only the reader leaves it.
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

  /** The press was none that scrolls. What it changes can pull the view like anything else. */
  readonly noteClick = (): void => {
    this.#pressedMs = -PRESS_MS;
  };

  get heldTarget(): string | undefined {
    return this.#hold && steadyMs() < this.#hold.untilMs ? this.#hold.target : undefined;
  }

  /** Brings the held target back to the middle; false when none is held. */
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

  /** A move of our own is no scrolling of the reader. */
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

  /** Content that becomes shorter pulls the view to its end. That is no scrolling of the reader either. */
  #discountPull(): void {
    const movedPx = this.topPx - this.#seenTopPx;
    if (movedPx >= 0 || (this.bottomPx >= 1 && !this.#isLeftBehind(movedPx))) return;
    this.#seenTopPx += movedPx;
    this.#eventTopPx += movedPx;
  }

  /**
   * Whether the content has grown again since it pulled the view. A program that scrolls to something out of view, while
   * the content changes, goes further.
   */
  #isLeftBehind(movedPx: number): boolean {
    const isPressed = steadyMs() - this.#pressedMs < PRESS_MS;
    const isResized = this.#rangePx !== this.#seenRangePx;
    return this.isPinned && isResized && !isPressed && -movedPx < this.area.clientHeight / 2;
  }
}
