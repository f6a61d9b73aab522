import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import type { TimelineHandle, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { flashMessageHighlight } from '../../list/scroll/flash-message-highlight.ts';
import { findTimelineElement, ViewPosition } from '../../list/scroll/view-position.ts';
import { focusRow } from '../../message/row/row-focus.ts';

const JUMP_BUTTON_PX = 120;

/** Preserves the reader's position in a thread, whose rows are all rendered. */
export class ThreadScroller implements TimelineHandle {
  readonly #offerJump: (isFarUp: boolean) => void;
  #position: ViewPosition | undefined;
  #newestKey: string | undefined;
  #awaitedId: string | undefined;

  constructor(offerJump: (isFarUp: boolean) => void) {
    this.#offerJump = offerJump;
  }

  /** The area must have one child, which contains the rows. Scrolls to the newest reply. */
  readonly attach = (area: HTMLElement): Release => {
    const content = area.firstElementChild;
    if (!content) throw new Error('The thread has no content');
    const position = new ViewPosition(area, content, () => true);
    this.#position = position;
    position.scrollToBottom();
    const stop = new AbortController();
    const options = { passive: true, signal: stop.signal };
    const onScroll = () => {
      position.followScroll();
      this.#offerJump(position.gapPx > JUMP_BUTTON_PX);
    };
    area.addEventListener('scroll', onScroll, options);
    for (const type of ['wheel', 'touchstart', 'pointerdown', 'keydown']) {
      area.addEventListener(type, position.notePress, options);
    }
    const sizes = new ResizeObserver(() => {
      if (!position.recentre() && !position.restore()) position.keepBottom();
    });
    sizes.observe(area);
    sizes.observe(content);
    return () => {
      stop.abort();
      sizes.disconnect();
      this.#position = undefined;
    };
  };

  /** Scrolls to the newest reply. */
  readonly pinToBottom = (): void => {
    const position = this.#position;
    if (!position) return;
    this.#offerJump(false);
    if (position.isPinned || isReducedMotion()) return position.scrollToBottom();
    position.pin();
    position.endHold();
    position.area.scrollTo({ top: position.area.scrollHeight, behavior: 'smooth' });
  };

  readonly maintainBottom = (): void => this.#position?.keepBottom();

  /**
   * Call this after replies have been added or removed, before the browser paints. Older replies that appear, such as
   * unfolded ones, don't move the reader.
   */
  followReplies(newest: TimelineMessage | undefined, keepsPlace: boolean): void {
    const newestKey = newest?.renderKey ?? newest?.id;
    const isNew = newestKey !== this.#newestKey;
    const awaitedId = this.#awaitedId;
    this.#newestKey = newestKey;
    this.#awaitedId = undefined;
    if (awaitedId !== undefined && this.scrollToMessage(awaitedId)) return;
    if ((isNew && !keepsPlace) || this.#position?.isPinned) this.pinToBottom();
    else this.#position?.restore();
  }

  /** Scrolls to a message that the next rows will contain. */
  awaitMessage(id: string): true {
    this.#awaitedId = id;
    return true;
  }

  /** Returns false if the thread doesn't contain the message. */
  readonly scrollToMessage = (id: string): boolean => {
    const position = this.#position;
    const element = position && findTimelineElement(position.content, id);
    if (!element) return false;
    flashMessageHighlight(element, true);
    focusRow(element);
    position.hold(id);
    this.#offerJump(position.gapPx > JUMP_BUTTON_PX);
    return true;
  };
}
