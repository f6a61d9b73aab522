// Moves the window of rendered rows along with the reader, loads more history in time and preserves the scroll position
// meanwhile. After each render React passes in what it rendered, and this class may then request another window.
import type { Release } from '#src/core/contracts/release.ts';
import { onRelaySocketOpen } from '#src/core/relay/relay-pool.ts';
import type { TimelineHandle, TimelineTransport } from '#src/chat/timeline/fold/types.ts';
import { focusRow, rowsOf } from '../message/row/row-focus.ts';
import { flashMessageHighlight } from './scroll/flash-message-highlight.ts';
import { FrameTasks } from './scroll/frame-tasks.ts';
import { settleRows } from './scroll/settle-rows.ts';
import { TouchWatch } from './scroll/touch-watch.ts';
import { findTimelineElement, UNREAD_DIVIDER_TARGET, ViewPosition } from './scroll/view-position.ts';
import { unreadIdOf } from './window/build-render-items.ts';
import {
  beginWindowAt,
  extendWindow,
  MAX_WINDOW_ROWS,
  survivingEdges,
  windowAround,
  type TimelineWindow,
  type WindowEdges,
} from './window/timeline-window.ts';
import { countWindowRows, retreatWindowRows, type TimelineList } from './window/window-rows.ts';

/** History is loaded only this close to an end of the rendered rows. */
const FETCH_WITHIN_PX = 8_000;
/** The window moves only this close to its edge. */
const MOVE_WITHIN_PX = 3_000;
/** How many loaded entries to keep available outside the window. */
const PREFETCH_ENTRIES = 48;
/** A pinned window with more rows than this shrinks to the newest ones. */
const MAX_PINNED_ENTRIES = 200;
const JUMP_BUTTON_PX = 300;
/**
 * While the jump to the first unread message is offered, that message must stay loaded; but not if the list is longer
 * than this.
 */
const MAX_KEPT_FOR_UNREAD = 1_000;
/** Content that exceeds the view by at most this much counts as not scrollable. */
const FILL_MARGIN_PX = 60;
/** Rows added above may require more rows. Limits these chained checks, unless the view is close to the top. */
const MAX_CHAINED_CHECKS = 2;
const CHAIN_WITHIN_PX = 1_500;
/** After this many consecutive pages without a message, the conversation counts as complete. */
const MAX_EMPTY_PAGES = 2;

/** What is currently rendered. */
export interface DrawnTimeline {
  readonly list: TimelineList;
  readonly window: TimelineWindow;
  readonly edges: WindowEdges;
  readonly hasRows: boolean;
  /** The newest rows are rendered in steps; this was the last one. */
  readonly isGrown: boolean;
  readonly floodKeys: ReadonlyMap<string, string>;
  readonly unfoldedIds: ReadonlySet<string>;
  readonly newDividerId?: string | undefined;
  readonly transport: TimelineTransport;
}

export interface Jumps {
  readonly toPresent: boolean;
  readonly toUnread: boolean;
}

/** What the scroller can ask the component to do. */
export interface TimelineScreen {
  readonly drawWindow: (edges: WindowEdges) => void;
  /** Does the same as a transition: rows far from the view must not block a frame. */
  readonly prepareWindow: (edges: WindowEdges) => void;
  /** Renders more of the newest rows. */
  readonly grow: () => void;
  /** Returns to the newest rows, beginning with the first step. */
  readonly startOver: () => void;
  readonly unfold: (ids: readonly string[]) => void;
  readonly offerJumps: (jumps: Jumps) => void;
}

interface JumpTarget {
  /** A message's id, or `UNREAD_DIVIDER_TARGET`. */
  readonly id: string;
  readonly focus: boolean;
}

export class TimelineScroller implements TimelineHandle {
  readonly #screen: TimelineScreen;
  readonly #frames = new FrameTasks();
  readonly #touch = new TouchWatch(() => this.#onSettled());
  #drawn: DrawnTimeline | undefined;
  #position: ViewPosition | undefined;
  /** Scroll to the bottom when the next rows are rendered. */
  #opensAtBottom = true;
  /** Allows only one move of the window per render. */
  #isMoving = false;
  #awaited: JumpTarget | undefined;
  /**
   * The message that was in the middle when its rows disappeared. It may come back with other rows of the same
   * conversation.
   */
  #sought: string | undefined;
  /** The first entry and the number of entries when an older page was requested. */
  #boundary: { readonly id: string | undefined; readonly count: number } | undefined;
  #isLoadingOlder = false;
  #isLoadingNewer = false;
  /** The list still ends in the past, but the reader has asked for the newest messages. */
  #isReturning = false;
  /** Move the keyboard focus to the newest message once it is rendered. */
  #isPresentAwaited = false;
  #chainedChecks = 0;
  /**
   * Relays that have reconnected since the reader last scrolled. A relay that keeps reconnecting is only asked once.
   */
  readonly #askedAgain = new Set<string>();
  #emptyPages: { readonly oldestId: string | undefined; readonly count: number } = { oldestId: undefined, count: 0 };
  #reachedDividerId: string | undefined;
  #jumps: Jumps = { toPresent: false, toUnread: false };

  constructor(screen: TimelineScreen) {
    this.#screen = screen;
  }

  /** A ref callback: connects the scroller while there are rows to scroll. */
  readonly attach = (area: HTMLElement): Release => {
    const content = area.firstElementChild;
    if (!content) throw new Error('The scroll area has no content');
    const position = new ViewPosition(
      area,
      content,
      () => this.#isEndDrawn(),
      (key) => this.#drawn?.floodKeys.get(key),
    );
    this.#position = position;
    const stop = new AbortController();
    const options = { passive: true, signal: stop.signal };
    area.addEventListener('scroll', () => this.#onScroll(position), options);
    for (const type of ['wheel', 'touchstart', 'pointerdown', 'keydown']) {
      area.addEventListener(type, position.notePress, options);
    }
    area.addEventListener('click', position.noteClick, options);
    const stopTouch = this.#touch.watch(area);
    const stopSizes = watchSizes(area, content, (heightChanged) => this.#onResize(position, heightChanged));
    const stopRelays = onRelaySocketOpen((url) => this.#askAgain(url));
    return () => {
      stop.abort();
      stopRelays();
      stopTouch();
      stopSizes();
      this.#frames.cancel();
      this.#sought = position.heldTarget;
      this.#position = undefined;
      this.#opensAtBottom = true;
    };
  };

  /** Removing rows can shift the scroll position, and with it the distance that the reader has just scrolled. */
  readonly beforeDrawing = (): void => this.#position?.catchUp();

  /**
   * The window's edges for a list that is about to be rendered. During a jump they stay, because the target and its
   * surroundings are looked up again afterwards.
   */
  survivingEdges(edges: WindowEdges, list: TimelineList): WindowEdges {
    const isSeeking = this.#sought !== undefined || this.#position?.heldTarget !== undefined;
    return this.#drawn && !isSeeking ? survivingEdges(edges, this.#drawn.list, list) : edges;
  }

  /** Call this after each render, before the browser paints. */
  afterDrawing(drawn: DrawnTimeline): void {
    this.#drawn = drawn;
    if (!this.#position) return;
    if (!drawn.transport.hasNewer) this.#isReturning = false;
    this.#layOut();
    this.#limitOpenEnd(this.#position, this.#drawn);
    this.#noteFollowing(this.#position, this.#drawn);
    settleRows(this.#position.content);
    const { clientHeight, scrollHeight } = this.#position.area;
    // Renders the next step before the browser paints. Otherwise the topmost rows would appear a moment later.
    if (drawn.hasRows && !drawn.isGrown && scrollHeight <= clientHeight) this.#grow();
    this.#frames.request('after drawing', () => {
      if (!drawn.isGrown) this.#grow();
      else this.#fillView();
      if (drawn.transport.loadNewer) this.#checkNewerSide();
      this.#offerJumps();
      if (this.#isPresentAwaited && this.#isEndDrawn() && !this.#isReturning) {
        this.#isPresentAwaited = false;
        focusRow(rowsOf(this.#position!.area).at(-1));
      }
    });
  }

  readonly scrollToMessage = (id: string, focus = false): boolean => {
    const index = this.#indexOf((entry) => entry.type === 'chat' && entry.message.id === id);
    return index >= 0 && this.#position !== undefined && this.#jump(index, { id, focus });
  };

  readonly jumpToUnread = (): void => {
    const dividerId = this.#drawn?.newDividerId;
    const index = this.#indexOf((entry) => unreadIdOf(entry) === dividerId);
    // The rendered list may lag behind by one render.
    if (index < 0) return;
    this.#reachedDividerId = dividerId;
    this.#jump(index, { id: UNREAD_DIVIDER_TARGET, focus: false });
    this.#offerJumps();
  };

  /** For explicit requests by the user. */
  readonly jumpToPresent = (): void => {
    this.#isPresentAwaited = true;
    this.pinToBottom();
  };

  readonly pinToBottom = (): void => {
    const [position, drawn] = [this.#position, this.#drawn];
    if (!position || !drawn) return;
    position.pin();
    this.#isReturning = !!drawn.transport.hasNewer;
    if (this.#isReturning) drawn.transport.returnToPresent?.();
    if (this.#isEndDrawn()) {
      position.scrollToBottom();
    } else {
      this.#opensAtBottom = true;
      this.#drawWindow({});
    }
    this.#offerJumps();
  };

  readonly maintainBottom = (): void => this.#position?.keepBottom();

  // Runs after each render: the first step that applies restores the reader's position.

  #layOut(): void {
    this.#isMoving = false;
    const [position, drawn] = [this.#position, this.#drawn];
    if (!position || !drawn?.hasRows) return;
    position.catchUp();
    // Older pages move the unread divider up: until they are loaded, the first message of a long list isn't the first
    // unread one.
    const isUnreadSought = position.heldTarget === UNREAD_DIVIDER_TARGET;
    if (isUnreadSought && this.#isUnreadAbove()) return this.jumpToUnread();
    if (this.#seekAgain(position, drawn)) return undefined;
    if (drawn.window.isLost) return position.isPinned ? this.#drawWindow({}) : this.#startOver(position);
    if (this.#awaited) return this.#showAwaited(this.#awaited);
    if (this.#admitOlderPage(position, drawn)) return;
    if (this.#opensAtBottom) {
      this.#opensAtBottom = false;
      position.scrollToBottom();
      if (!this.#isReturning) position.measureGap();
    } else if (position.recentre() || position.restore()) {
      this.#frames.request('chained check', () => this.#checkOlderSideAgain(position));
    } else {
      position.keepBottom();
      this.#shrinkPinnedWindow(position, drawn);
    }
  }

  /**
   * A jump may end before the history around its target has loaded, which then replaces the rendered rows. Returns true
   * if this causes another render.
   */
  #seekAgain(position: ViewPosition, { window }: DrawnTimeline): boolean {
    const id = this.#sought ?? (window.isLost ? position.heldTarget : undefined);
    this.#sought = undefined;
    const index = id === undefined ? -1 : this.#indexOf((entry) => entry.type === 'chat' && entry.message.id === id);
    if (id === undefined || index < 0) return false;
    this.#jump(index, { id, focus: false });
    return true;
  }

  /** The message that the reader was at is gone: it was deleted or hidden, or this is another conversation. */
  #startOver(position: ViewPosition): void {
    position.pin();
    position.endHold();
    this.#opensAtBottom = true;
    this.#screen.startOver();
  }

  #showAwaited(target: JumpTarget): void {
    this.#awaited = undefined;
    this.#show(target);
  }

  /**
   * Extends the window by the first rows of an older page that has arrived. Returns true if this causes another render.
   */
  #admitOlderPage(position: ViewPosition, { list, window }: DrawnTimeline): boolean {
    const boundary = this.#boundary;
    if (!boundary || this.#touch.isActive) return false;
    const known = this.#indexOf(({ id }) => id === boundary.id);
    const hasGrown = list.entries.length > boundary.count;
    const index = known < 0 && hasGrown ? window.start : known;
    if (index <= 0) {
      if (!this.#isLoadingOlder) this.#boundary = undefined;
      return false;
    }
    if (!position.recentre()) position.restore();
    this.#boundary = undefined;
    return this.#beginWindowAt(position, retreatWindowRows(list, index));
  }

  #shrinkPinnedWindow(position: ViewPosition, { list, window, edges }: DrawnTimeline): void {
    const isLong = edges.firstId !== undefined && list.entries.length - window.start > MAX_PINNED_ENTRIES;
    if (position.isPinned && isLong) this.#drawWindow({ lastId: edges.lastId });
  }

  #noteFollowing(position: ViewPosition, { list, transport }: DrawnTimeline): void {
    const isUnreadKept = this.#jumps.toUnread && list.entries.length <= MAX_KEPT_FOR_UNREAD;
    transport.noteFollowing?.(position.isPinned && !this.#awaited && !isUnreadKept);
  }

  /** A window without a last entry grows with every new message. It must not while the reader is elsewhere. */
  #limitOpenEnd(position: ViewPosition, { list, window, edges, transport, isGrown }: DrawnTimeline): void {
    const lastId = list.entries.at(-1)?.id;
    if (edges.lastId !== undefined || lastId === undefined || window.isLost || !isGrown || this.#isReturning) return;
    const isTooLong = () => countWindowRows(list, window.start, window.end) > MAX_WINDOW_ROWS;
    if (!transport.hasNewer && (position.isPinned || !isTooLong())) return;
    this.#drawWindow({ firstId: edges.firstId ?? list.entries[window.start]?.id, lastId });
  }

  // Reactions to the reader's scrolling.

  #onScroll(position: ViewPosition): void {
    const direction = position.followScroll();
    if (direction) this.#touch.noteScroll();
    if (this.#drawn) this.#noteFollowing(position, this.#drawn);
    this.#offerJumps();
    if (direction === 'up') {
      this.#chainedChecks = 0;
      this.#askedAgain.clear();
      this.#isReturning = false;
      this.#checkOlderSide();
    } else if (direction === 'down') {
      this.#checkNewerSide();
    }
  }

  #onResize(position: ViewPosition, heightChanged: boolean): void {
    if (this.#opensAtBottom || this.#awaited) return;
    position.catchUp();
    const isKept = position.recentre() || position.restore();
    if (!isKept && heightChanged && position.gapPx > 1) {
      position.measureGap();
      position.capture();
    } else if (!isKept) {
      position.keepBottom();
    }
    this.#offerJumps();
    this.#frames.request('fill', () => this.#fillView());
  }

  /** The finger is up and the content has come to rest: continue what was postponed. */
  #onSettled(): void {
    this.#layOut();
    this.#checkOlderSide();
    this.#checkNewerSide();
  }

  // Moving the window and loading history.

  #checkOlderSideAgain(position: ViewPosition): void {
    if (this.#chainedChecks >= MAX_CHAINED_CHECKS && position.topPx >= CHAIN_WITHIN_PX) return;
    this.#chainedChecks++;
    this.#checkOlderSide();
  }

  #checkOlderSide(): void {
    const [position, drawn] = [this.#position, this.#drawn];
    if (!position || !drawn || this.#isMoving || position.isPinned) return;
    const { list, window } = drawn;
    if (window.start > 0) {
      if (position.topPx >= MOVE_WITHIN_PX || this.#touch.isActive) return;
      const start = retreatWindowRows(list, window.start);
      this.#beginWindowAt(position, start);
      if (start < PREFETCH_ENTRIES && this.#mayLoadOlder()) void this.#loadOlder();
    } else if (position.topPx < FETCH_WITHIN_PX && this.#mayLoadOlder()) {
      position.capture();
      this.#boundary = { id: list.entries[0]?.id, count: list.entries.length };
      void this.#loadOlder();
    }
  }

  #checkNewerSide(): void {
    const [position, drawn] = [this.#position, this.#drawn];
    if (!position || !drawn || this.#isMoving) return;
    const { list, window, edges, transport } = drawn;
    const isShort = list.entries.length - window.end < PREFETCH_ENTRIES && position.bottomPx < FETCH_WITHIN_PX;
    const canLoad = transport.hasNewer && !transport.isLoadingNewer && !this.#isLoadingNewer;
    if (isShort && canLoad && transport.loadNewer) void this.#loadNewer(transport.loadNewer);
    if (window.end >= list.entries.length || position.bottomPx >= MOVE_WITHIN_PX) return;
    const next = extendWindow(list, window, edges);
    if (next.isCut && this.#touch.isActive) return;
    position.capture();
    this.#drawWindow(next.edges, this.#screen.prepareWindow);
  }

  /** A conversation too short to scroll would otherwise never load its history. */
  #fillView(): void {
    const [position, drawn] = [this.#position, this.#drawn];
    if (!position || !drawn?.hasRows) return;
    const { clientHeight, scrollHeight } = position.area;
    if (clientHeight === 0 || scrollHeight > clientHeight + FILL_MARGIN_PX) return;
    const { list, window } = drawn;
    if (window.start > 0) {
      this.#beginWindowAt(position, retreatWindowRows(list, window.start));
      return;
    }
    const oldestId = list.entries[0]?.id;
    if (this.#emptyPages.oldestId !== oldestId) this.#emptyPages = { oldestId, count: 0 };
    if (this.#emptyPages.count >= MAX_EMPTY_PAGES || !this.#canLoadOlder()) return;
    void this.#loadOlder().then((added) => {
      this.#emptyPages = { oldestId, count: added > 0 ? 0 : this.#emptyPages.count + 1 };
      if (this.#position) this.#frames.request('fill', () => this.#fillView());
    });
  }

  /**
   * A relay that has reconnected may now return missing history. At the very top the reader can't trigger that by
   * scrolling up.
   */
  #askAgain(url: string): void {
    if (this.#chainedChecks < Infinity || this.#askedAgain.has(url) || this.#drawn?.transport.olderMayPrompt) return;
    this.#askedAgain.add(url);
    this.#chainedChecks = 0;
    this.#emptyPages = { oldestId: undefined, count: 0 };
    this.#checkOlderSide();
    this.#fillView();
  }

  /** False right after relays have returned nothing. */
  #mayLoadOlder(): boolean {
    return this.#chainedChecks < Infinity && this.#canLoadOlder();
  }

  #canLoadOlder(): boolean {
    const transport = this.#drawn?.transport;
    return !!transport?.loadOlder && !!transport.hasMore && !transport.isLoadingOlder && !this.#isLoadingOlder;
  }

  async #loadOlder(): Promise<number> {
    this.#isLoadingOlder = true;
    const added = await countAdded(this.#drawn?.transport.loadOlder);
    this.#isLoadingOlder = false;
    // Prevents endless requests to relays that return nothing. They are asked again when the reader scrolls up or a
    // relay reconnects.
    if (added) this.#askedAgain.clear();
    else this.#chainedChecks = Infinity;
    this.#layOut();
    return added;
  }

  async #loadNewer(load: () => Promise<number>): Promise<void> {
    this.#isLoadingNewer = true;
    await countAdded(load);
    this.#isLoadingNewer = false;
    this.#checkNewerSide();
  }

  #beginWindowAt(position: ViewPosition, start: number): boolean {
    const { list, window, edges } = this.#drawn as DrawnTimeline;
    const mayCutEnd = position.topPx < MOVE_WITHIN_PX;
    const next = beginWindowAt(list, start, { end: window.end, edges, mayCutEnd });
    if (!next) return false;
    position.capture();
    this.#drawWindow(next, this.#screen.prepareWindow);
    return true;
  }

  #drawWindow(edges: WindowEdges, draw = this.#screen.drawWindow): void {
    this.#isMoving = true;
    if (this.#drawn) this.#drawn = { ...this.#drawn, edges };
    draw(edges);
  }

  #grow(): void {
    if (this.#touch.isActive) this.#frames.request('grow', () => this.#grow());
    else this.#screen.grow();
  }

  #isEndDrawn(): boolean {
    const drawn = this.#drawn;
    return !drawn || (drawn.window.end >= drawn.list.entries.length && !drawn.transport.hasNewer);
  }

  // Jumps to a message.

  /** Returns false if the row is hidden. */
  #jump(index: number, target: JumpTarget): boolean {
    const { list, window } = this.#drawn as DrawnTimeline;
    if (index >= window.start && index < window.end) return this.#show(target);
    this.#awaited = target;
    this.#boundary = undefined;
    this.#drawWindow(windowAround(list, index));
    return true;
  }

  #show(target: JumpTarget): boolean {
    const element = this.#position && findTimelineElement(this.#position.content, target.id);
    this.#opensAtBottom = false;
    if (element) {
      const isMessage = target.id !== UNREAD_DIVIDER_TARGET;
      if (isMessage) flashMessageHighlight(element, target.focus);
      focusRow(isMessage ? element : element.nextElementSibling?.querySelector<HTMLElement>('article'));
      this.#position?.hold(target.id);
      this.#offerJumps();
      // At the very top the reader can't scroll up to load more.
      this.#frames.request('chained check', () => this.#checkOlderSide());
      return true;
    }
    const { floodKeys, unfoldedIds } = this.#drawn as DrawnTimeline;
    const floodKey = floodKeys.get(target.id);
    if (floodKey === undefined || unfoldedIds.has(target.id)) return false;
    // Until the target is rendered, nothing else may move the window away from it.
    this.#awaited = target;
    this.#screen.unfold([...floodKeys].flatMap(([id, key]) => (key === floodKey ? [id] : [])));
    return true;
  }

  #offerJumps(): void {
    const jumps = {
      toPresent: !this.#opensAtBottom && !this.#isReturning && (this.#position?.farPx ?? 0) > JUMP_BUTTON_PX,
      toUnread: this.#isUnreadAbove(),
    };
    if (jumps.toPresent === this.#jumps.toPresent && jumps.toUnread === this.#jumps.toUnread) return;
    this.#jumps = jumps;
    this.#screen.offerJumps(jumps);
    if (this.#position && this.#drawn) this.#noteFollowing(this.#position, this.#drawn);
  }

  /** Once the unread divider has been in view, the jump to it is no longer offered. */
  #isUnreadAbove(): boolean {
    const [position, dividerId] = [this.#position, this.#drawn?.newDividerId];
    if (!position || dividerId === undefined || dividerId === this.#reachedDividerId) return false;
    const divider = findTimelineElement(position.content, UNREAD_DIVIDER_TARGET);
    if (!divider) return this.#indexOf((entry) => unreadIdOf(entry) === dividerId) >= 0;
    if (divider.getBoundingClientRect().top < position.area.getBoundingClientRect().top) return true;
    this.#reachedDividerId = dividerId;
    return false;
  }

  #indexOf(matches: (entry: TimelineList['entries'][number]) => boolean): number {
    return this.#drawn?.list.entries.findIndex(matches) ?? -1;
  }
}

/** A failed page counts as empty; the next scroll requests it again. */
const countAdded = async (load: (() => Promise<number>) | undefined): Promise<number> =>
  (await load?.().catch(() => 0)) ?? 0;

function watchSizes(area: Element, content: Element, onChange: (heightChanged: boolean) => void): Release {
  let height = area.clientHeight;
  const observer = new ResizeObserver(() => {
    const heightChanged = area.clientHeight !== height;
    height = area.clientHeight;
    onChange(heightChanged);
  });
  observer.observe(area);
  observer.observe(content);
  return () => observer.disconnect();
}
