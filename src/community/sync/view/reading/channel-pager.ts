// Moves through the history of a channel: down from what is shown, or around an old message that somebody looks for and
// from there up to the present. The store answers first; what it lacks is fetched into it.
import { replaceEqualDeep } from '@tanstack/react-query';
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { Listeners } from '#src/core/store/listeners.ts';
import { FUTURE_SKEW_MS, isHeldUntilDue } from '#src/chat/timeline/fold/rows/scheduled-ahead.ts';
import { CHAT_MESSAGE_KIND, POLL_KIND } from '#src/community/protocol/kinds.ts';
import { loadScopeCursor, updateScopeCursor } from '../../history/scope-cursor-store.ts';
import { channelStreamsSignature } from '../../history/sync-channel-round.ts';
import type { ChannelRow } from '../../send/channel-rows.ts';
import { queryChannelBefore, queryChannelRange } from '../../store/channel-queries.ts';
import { adaptiveRangeRead, type RangeRead } from './adaptive-range-read.ts';
import { ABOVE_ALL, type ChannelFloor, floorOf, lowerFloor } from './channel-floor.ts';
import { type ChannelSource, fetchChannelWraps } from './fetch-channel-wraps.ts';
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

const PAGE_ROWS = 100;
const MAX_OLDER_READS = 21;
const OLDER_PAGES = 6;
const OLDER_WANTED = 30;
const CONTEXT_ROWS = 50;
const NEWER_PASSES = 3;
const NEWER_WANTED = 50;
const NEWER_READS = 12;
const NEWER_SPAN_SECS = 3_600;
const RANGE_PAGES = 2;
const AHEAD_SECS = 600;

const AT_START: ChannelPaging = { hasMore: true, isLoadingOlder: false, hasNewer: false, isLoadingNewer: false };
const FAILED: RangeRead = { count: 0, complete: false, failed: true };

export class ChannelPager {
  readonly #loaded: LoadedRows;
  readonly #changes = new Listeners();
  #paging = AT_START;
  #window: HistoryWindow | undefined;
  /** Down to here has been fetched where no cursor says so. */
  #fetchedTo = Infinity;
  #loads = new AbortController();
  #newerLoads = new AbortController();

  constructor(loaded: LoadedRows) {
    this.#loaded = loaded;
  }

  readonly subscribe = (listener: () => void) => this.#changes.subscribe(listener);
  readonly paging = (): ChannelPaging => this.#paging;

  /** Resolves to how many more messages are shown. */
  readonly loadOlder = async (): Promise<number> => {
    const { source } = this.#loaded;
    const { signal } = this.#loads;
    if (!source || !this.#paging.hasMore || this.#paging.isLoadingOlder) return 0;
    this.publish({ isLoadingOlder: true });
    try {
      const before = this.#countShown();
      // A page can consist of answers in threads, of messages dated ahead, or of what has expired.
      for (let reads = 0, limit = PAGE_ROWS; reads < MAX_OLDER_READS; reads++, limit *= 2) {
        const hasRead = await this.#readOlder(source, limit, signal);
        if (signal.aborted) return 0;
        const shown = this.#countShown() - before;
        if (shown > 0 || !hasRead || !this.#paging.hasMore) return shown;
      }
      return 0;
    } finally {
      if (!signal.aborted) this.publish({ isLoadingOlder: false });
    }
  };

  /** Continues an old part of the channel. Resolves to how many more messages are shown. */
  readonly loadNewer = async (): Promise<number> => {
    const { source } = this.#loaded;
    const { signal } = this.#newerLoads;
    if (!source || !this.#window || this.#paging.isLoadingNewer) return 0;
    this.publish({ isLoadingNewer: true });
    try {
      const before = this.#countShown();
      for (let pass = 0; pass < NEWER_PASSES; pass++) {
        const mayGoOn = await this.#readNewer(source, signal);
        if (signal.aborted) return 0;
        if (!mayGoOn || this.#countShown() > before) break;
      }
      return this.#countShown() - before;
    } finally {
      if (!signal.aborted) this.publish({ isLoadingNewer: false });
    }
  };

  /** Sees to it that the message is in the part that is shown. */
  async reveal(message: ChannelRow): Promise<void> {
    const { createdAt, rumorId } = message;
    const { from = 0, to = 0 } = this.#window ? (this.#paging.span ?? {}) : {};
    if (createdAt >= (this.#loaded.floor?.until ?? 0)) this.returnToPresent();
    else if (createdAt < from || createdAt > to) await this.#showAround(message);
    this.publish({ revealedId: rumorId });
  }

  readonly returnToPresent = (): void => {
    this.#newerLoads.abort();
    this.#newerLoads = new AbortController();
    this.#closeWindow();
    this.publish({ isLoadingNewer: false });
  };

  /** Ends all loads; afterwards it begins at the present. */
  reset(): void {
    this.#loads.abort();
    this.#loads = new AbortController();
    this.returnToPresent();
    this.publish({ isLoadingOlder: false });
  }

  /** Tells the screen when something is different. */
  publish(changes: Partial<Pick<ChannelPaging, 'isLoadingNewer' | 'isLoadingOlder' | 'revealedId'>> = {}): void {
    const { floor, hasMore } = this.#loaded;
    const { bottom = floor, top } = this.#window ?? {};
    const next = replaceEqualDeep(this.#paging, {
      ...this.#paging,
      ...changes,
      span: bottom && { from: bottom.until, ...(top !== undefined && { to: top }) },
      hasMore: this.#window?.hasMore ?? hasMore,
      hasNewer: this.#window !== undefined,
    });
    if (next === this.#paging) return;
    this.#paging = next;
    this.#changes.notify();
  }

  async #showAround(message: ChannelRow): Promise<void> {
    this.returnToPresent();
    const { signal } = this.#newerLoads;
    const { channelIdHex, communityIdHex } = this.#loaded;
    const around = { until: message.createdAt, skip: new Set<string>(), limit: CONTEXT_ROWS, signal };
    const before = await queryChannelBefore(communityIdHex, channelIdHex, around).catch(() => undefined);
    if (signal.aborted) return;
    const rows = [message, ...(before?.events ?? [])];
    this.#loaded.add(rows);
    this.#window = { bottom: floorOf(rows) ?? ABOVE_ALL, top: message.createdAt, hasMore: true };
    this.publish();
  }

  /** Whether there was anything. */
  async #readOlder(source: ChannelSource, limit: number, signal: AbortSignal): Promise<boolean> {
    const stored = await this.#readBelow(limit, signal);
    if (stored.full || signal.aborted) return true;
    const fetched = await this.#fetchOlder(source, signal);
    if (signal.aborted || !fetched) return stored.count > 0;
    const rest = fetched.count > 0 ? await this.#readBelow(limit, signal) : stored;
    if (!signal.aborted && !rest.full && fetched.isBottom) this.#endHistory();
    return stored.count + fetched.count > 0;
  }

  async #readBelow(limit: number, signal: AbortSignal): Promise<{ readonly count: number; readonly full: boolean }> {
    const { channelIdHex, communityIdHex } = this.#loaded;
    const { ids, until } = this.#bottom ?? ABOVE_ALL;
    const below = { until, skip: ids, limit, signal };
    const { events, full } = await queryChannelBefore(communityIdHex, channelIdHex, below);
    if (signal.aborted) return { count: 0, full: false };
    this.#loaded.add(events);
    const bottom = lowerFloor(this.#bottom, floorOf(events));
    if (!this.#window) this.#loaded.floor = bottom;
    else if (bottom) this.#window = { ...this.#window, bottom };
    this.publish();
    return { count: events.length, full };
  }

  /** Nothing when no relay could be asked. */
  async #fetchOlder(
    source: ChannelSource,
    signal: AbortSignal,
  ): Promise<{ readonly count: number; readonly isBottom: boolean } | undefined> {
    const { channelIdHex } = this.#loaded;
    const streams = channelStreamsSignature(source.channel);
    const cursor = await loadScopeCursor(channelIdHex);
    const bottomSecs = this.#bottom?.until ?? Infinity;
    // The store has everything down to the cursor; an old message can stand far below it.
    const fromCursor =
      cursor && cursor.newest > 0 && cursor.streams === streams && (!this.#window || cursor.oldest <= bottomSecs);
    if (fromCursor && cursor.exhausted) return { count: 0, isBottom: true };
    const until = fromCursor ? cursor.oldest : Math.min(bottomSecs, this.#fetchedTo);
    const range = { maxPages: OLDER_PAGES, want: OLDER_WANTED, signal, ...(until < Infinity && { until }) };
    const pages = await fetchChannelWraps(source, range);
    if (signal.aborted || pages.failed) return undefined;
    const { count, coveredDownTo, isStored, lostRelays, reachedBottom } = pages;
    // A relay that is down may have more.
    const isBottom = reachedBottom && lostRelays.length === 0;
    if (!fromCursor) this.#fetchedTo = coveredDownTo ?? this.#fetchedTo;
    else if (isStored) {
      await updateScopeCursor(channelIdHex, { streams, oldest: coveredDownTo, ...(isBottom && { exhausted: true }) });
    }
    return { count, isBottom };
  }

  /** Whether another pass may bring more. */
  async #readNewer(source: ChannelSource, signal: AbortSignal): Promise<boolean> {
    if (!this.#window) return false;
    const { top } = this.#window;
    const ceiling = this.#loaded.floor?.until ?? nowSeconds() + AHEAD_SECS;
    const { coveredTo, failed } = await adaptiveRangeRead({
      from: top + 1,
      ceiling,
      want: NEWER_WANTED,
      spanSecs: NEWER_SPAN_SECS,
      maxReads: NEWER_READS,
      signal,
      read: (since, until) => this.#readRange(source, since, until, signal),
    });
    if (signal.aborted) return false;
    if (coveredTo >= ceiling) {
      // Nothing is missing any more from here up to the newest message.
      this.#loaded.floor = this.#window.bottom;
      this.#loaded.hasMore = this.#window.hasMore;
      this.#closeWindow();
    } else {
      this.#window = { ...this.#window, top: coveredTo };
    }
    this.publish();
    return this.#window !== undefined && !failed && coveredTo > top;
  }

  async #readRange(source: ChannelSource, since: number, until: number, signal: AbortSignal): Promise<RangeRead> {
    const { channelIdHex, communityIdHex } = this.#loaded;
    const cursor = await loadScopeCursor(channelIdHex);
    const isRead = cursor !== undefined && until <= cursor.newest && (cursor.exhausted || since >= cursor.oldest);
    const pages = isRead
      ? { failed: false, reachedBottom: true }
      : await fetchChannelWraps(source, { since, until, maxPages: RANGE_PAGES, signal });
    if (signal.aborted || pages.failed) return FAILED;
    const range = { since, until, limit: PAGE_ROWS, signal };
    const { complete, events } = await queryChannelRange(communityIdHex, channelIdHex, range);
    if (signal.aborted) return FAILED;
    this.#loaded.add(events);
    return { count: events.filter(isTopLevel).length, complete: complete && pages.reachedBottom };
  }

  get #bottom(): ChannelFloor | undefined {
    return this.#window?.bottom ?? this.#loaded.floor;
  }

  #endHistory(): void {
    if (this.#window) this.#window = { ...this.#window, hasMore: false };
    else this.#loaded.hasMore = false;
    this.publish();
  }

  #closeWindow(): void {
    this.#window = undefined;
    this.#fetchedTo = Infinity;
  }

  #countShown(): number {
    const { from = -Infinity, to = Infinity } = this.#paging.span ?? {};
    const now = nowMs();
    const isDue = ({ kind, ms }: ChannelRow) => !isHeldUntilDue(kind) || ms <= now + FUTURE_SKEW_MS;
    const isShown = (row: ChannelRow) => isTopLevel(row) && row.createdAt >= from && row.createdAt <= to && isDue(row);
    return (this.#loaded.rows ?? []).filter(isShown).length;
  }
}

/** An answer in a thread shows nothing in the channel's list. */
export const isTopLevel = ({ kind }: ChannelRow): boolean => kind === CHAT_MESSAGE_KIND || kind === POLL_KIND;
