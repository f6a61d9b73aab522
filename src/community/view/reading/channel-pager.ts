// Moves through the history of a channel: down from what is shown, or around an old message that somebody looks for and
// from there up to the present.
import { replaceEqualDeep } from '@tanstack/react-query';
import { sleep } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/listeners.ts';
import { CHAT_MESSAGE_KIND, POLL_KIND } from '#src/core/nostr/kinds.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import type { ChannelFloor } from './channel-floor.ts';
import type { LoadedRows } from './loaded-rows.ts';

/** The part of the channel that is shown, in unix seconds. Without an end it goes up to the newest message. */
export interface ChannelSpan {
  readonly from: number;
  readonly to?: number;
}

export interface ChannelPaging {
  /** Absent until something has been read. */
  readonly span?: ChannelSpan;
  readonly hasMore: boolean;
  readonly isLoadingOlder: boolean;
  /** An old part of the channel is shown. */
  readonly hasNewer: boolean;
  readonly isLoadingNewer: boolean;
  /** Messages from before this second are being fetched, though older ones are here. */
  readonly gapEndSecs?: number | undefined;
  /** The message that was brought on the screen last. */
  readonly revealedId?: EventId;
}

/** An old part of the channel. */
interface HistoryWindow {
  readonly bottom: ChannelFloor;
  /** Everything from the bottom up to this second has been read. */
  readonly top: number;
  readonly hasMore: boolean;
}

/** No slow relay holds up a message that is there. */
const CONTEXT_WAIT_MS = 1_000;

const AT_START: ChannelPaging = { hasMore: true, isLoadingOlder: false, hasNewer: false, isLoadingNewer: false };

/** For whoever goes on from what is shown. Nothing when it can't be loaded, as when no relay can be asked. */
const loadHistory = lazyModule('page', () => import('./load-history.ts'));
const historyLoads = () => loadHistory().catch(() => undefined);

export class ChannelPager {
  readonly loaded: LoadedRows;
  /** Absent while the channel is shown up to its newest message. */
  window: HistoryWindow | undefined;
  /** Down to here has been fetched where no cursor says so. */
  fetchedTo = Infinity;
  readonly #changes = new Listeners();
  #paging = AT_START;
  #isFollowing = false;
  #loads = new AbortController();
  #newerLoads = new AbortController();

  constructor(loaded: LoadedRows) {
    this.loaded = loaded;
  }

  readonly subscribe = (listener: () => void) => this.#changes.subscribe(listener);
  readonly paging = (): ChannelPaging => this.#paging;

  readonly noteFollowing = (isFollowing: boolean): void => void (this.#isFollowing = isFollowing);

  /** Whether the reader stands at the newest message, and nothing further up is on its way. */
  isAtPresent(): boolean {
    const { isLoadingNewer, isLoadingOlder } = this.#paging;
    return this.#isFollowing && !this.window && !isLoadingOlder && !isLoadingNewer;
  }

  /** Resolves to how many more messages are shown. */
  readonly loadOlder = async (): Promise<number> => {
    const { source } = this.loaded;
    const { signal } = this.#loads;
    if (!source || !this.#paging.hasMore || this.#paging.isLoadingOlder) return 0;
    this.publish({ isLoadingOlder: true });
    try {
      return (await (await historyLoads())?.loadOlderRows(this, source, signal)) ?? 0;
    } finally {
      if (!signal.aborted) this.publish({ isLoadingOlder: false });
    }
  };

  /** Continues an old part of the channel. Resolves to how many more messages are shown. */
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

  /** Sees to it that the message is in the part that is shown. */
  async reveal(message: ChannelRow): Promise<void> {
    const { createdAt, rumorId } = message;
    const { from = 0, to = 0 } = this.window ? (this.#paging.span ?? {}) : {};
    if (createdAt >= (this.loaded.floor?.until ?? 0)) this.returnToPresent();
    else if (createdAt < from || createdAt > to) {
      this.returnToPresent();
      const { signal } = this.#newerLoads;
      await (await historyLoads())?.showAround(this, message, signal);
      // With what follows it, it can stand in the middle of the view at once.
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

  /** Ends all loads; afterwards it begins at the present. */
  reset(): void {
    this.#isFollowing = false;
    this.#loads.abort();
    this.#loads = new AbortController();
    this.returnToPresent();
    this.publish({ isLoadingOlder: false });
  }

  /** Tells the screen when something is different. */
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

/** An answer in a thread shows nothing in the channel's list. */
export const isTopLevel = ({ kind }: ChannelRow): boolean => kind === CHAT_MESSAGE_KIND || kind === POLL_KIND;
