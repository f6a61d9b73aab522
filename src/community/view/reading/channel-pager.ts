// Loads parts of a channel's history: older messages below the visible ones, or those around an old message and from
// there up to the present.
import { replaceEqualDeep } from '@tanstack/react-query';
import { sleep } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/listeners.ts';
import { CHAT_MESSAGE_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import type { ChannelFloor } from './channel-floor.ts';
import type { LoadedRows } from './loaded-rows.ts';

/** The visible part of the channel, in unix seconds. Without `to`, it extends to the latest message. */
export interface ChannelSpan {
  readonly from: number;
  readonly to?: number;
}

export interface ChannelPaging {
  /** `undefined` until anything has been loaded. */
  readonly span?: ChannelSpan;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  /** Whether an old part of the channel is shown. */
  readonly hasNewer: boolean;
  readonly isLoadingNewer: boolean;
  /** Messages older than this second are still being fetched, although even older ones are present. */
  readonly gapEndSecs?: number | undefined;
  /** The message that was last scrolled into view. */
  readonly revealedId?: EventId;
}

/** An old part of the channel. */
interface HistoryWindow {
  readonly bottom: ChannelFloor;
  /** Everything from `bottom` up to this second has been loaded. */
  readonly top: number;
  readonly hasMore: boolean;
}

/** A slow relay must not delay showing a message that is already loaded. */
const CONTEXT_WAIT_MS = 1_000;

const AT_START: ChannelPaging = { hasMore: true, isLoadingOlder: false, hasNewer: false, isLoadingNewer: false };

/** Loaded when the user leaves the visible part. `undefined` if the code can't be loaded. */
const loadHistory = lazyModule('page', () => import('./load-history.ts'));
const historyLoads = () => loadHistory().catch(() => undefined);

export class ChannelPager {
  readonly loaded: LoadedRows;
  /** Only set while an old part of the channel is shown. */
  window: HistoryWindow | undefined;
  /** How far history has been fetched, in cases where no cursor tracks that. */
  fetchedTo = Infinity;
  readonly #changes = new Listeners();
  #paging = AT_START;
  #isFollowing = false;
  /** How many rows it took to fill the view of a user who follows the latest messages. */
  #filledRows = 0;
  #loads = new AbortController();
  #newerLoads = new AbortController();

  constructor(loaded: LoadedRows) {
    this.loaded = loaded;
  }

  readonly subscribe = (listener: () => void) => this.#changes.subscribe(listener);
  readonly paging = (): ChannelPaging => this.#paging;

  readonly noteFollowing = (isFollowing: boolean): void => void (this.#isFollowing = isFollowing);

  /**
   * Whether old rows can be dropped: the user is viewing the latest message and no history is being loaded. Rows that
   * had to be loaded to fill the view stay until there are far more, because they would be loaded again immediately. The
   * latest rows can all be replies, reactions or collapsed.
   */
  mayLetGo(): boolean {
    const { isLoadingNewer, isLoadingOlder } = this.#paging;
    const isAtPresent = this.#isFollowing && !this.window && !isLoadingOlder && !isLoadingNewer;
    return isAtPresent && (this.loaded.rows?.length ?? 0) > 2 * this.#filledRows;
  }

  /** Resolves to the number of additional visible messages. */
  readonly loadOlder = async (): Promise<number> => {
    const { source } = this.loaded;
    const { signal } = this.#loads;
    if (!source || !this.#paging.hasMore || this.#paging.isLoadingOlder) return 0;
    const isFilling = this.#isFollowing;
    this.publish({ isLoadingOlder: true });
    try {
      return (await (await historyLoads())?.loadOlderRows(this, source, signal)) ?? 0;
    } finally {
      if (isFilling && !signal.aborted) this.#filledRows = this.loaded.rows?.length ?? 0;
      if (!signal.aborted) this.publish({ isLoadingOlder: false });
    }
  };

  /**
   * Loads the messages that follow an old part of the channel. Resolves to the number of additional visible messages.
   */
  readonly loadNewer = async (): Promise<number> => {
    const { source } = this.loaded;
    const { signal } = this.#newerLoads;
    if (!source || !this.window || this.#paging.isLoadingNewer) return 0;
    this.publish({ isLoadingNewer: true });
    try {
      return (await (await historyLoads())?.loadNewerRows(this, source, signal)) ?? 0;
    } finally {
      if (!signal.aborted) this.publish({ isLoadingNewer: false });
    }
  };

  /** Makes sure that the message is in the visible part. */
  async reveal(message: ChannelRow): Promise<void> {
    const { createdAt, rumorId } = message;
    const { from = 0, to = 0 } = this.window ? (this.#paging.span ?? {}) : {};
    if (createdAt >= (this.loaded.floor?.until ?? 0)) this.returnToPresent();
    else if (createdAt < from || createdAt > to) {
      this.returnToPresent();
      const { signal } = this.#newerLoads;
      await (await historyLoads())?.showAround(this, message, signal);
      // Also loads the messages after it, so that it can be centred immediately.
      await Promise.race([this.loadNewer(), sleep(CONTEXT_WAIT_MS)]);
    }
    this.publish({ revealedId: rumorId });
  }

  readonly returnToPresent = (): void => {
    this.#newerLoads.abort();
    this.#newerLoads = new AbortController();
    this.closeWindow();
    this.publish({ isLoadingNewer: false });
  };

  /** Aborts all requests and returns to the present. */
  reset(): void {
    this.#isFollowing = false;
    this.#filledRows = 0;
    this.#loads.abort();
    this.#loads = new AbortController();
    this.returnToPresent();
    this.publish({ isLoadingOlder: false });
  }

  /** Notifies the screen if anything has changed. */
  publish(changes: Partial<Pick<ChannelPaging, 'isLoadingNewer' | 'isLoadingOlder' | 'revealedId'>> = {}): void {
    const { floor, gapEndSecs, hasMore } = this.loaded;
    const { bottom = floor, top } = this.window ?? {};
    const next = replaceEqualDeep(this.#paging, {
      ...this.#paging,
      ...changes,
      span: bottom && { from: bottom.until, ...(top !== undefined && { to: top }) },
      hasMore: this.window?.hasMore ?? hasMore,
      hasNewer: this.window !== undefined,
      gapEndSecs,
    });
    if (next === this.#paging) return;
    this.#paging = next;
    this.#changes.notify();
  }

  closeWindow(): void {
    this.window = undefined;
    this.fetchedTo = Infinity;
  }
}

/** Whether the message appears in the channel's main list. Replies in threads don't. */
export const isTopLevel = ({ kind }: ChannelRow): boolean => kind === CHAT_MESSAGE_KIND || kind === POLL_KIND;
