// Loads further parts of a channel for its pager. Reads from the store first, and fetches what is missing from relays.
import { nowMs, nowSeconds } from '#src/core/clock.ts';
import { FUTURE_SKEW_MS } from '#src/community/sync/rows/scheduled-ahead.ts';
import { loadScopeCursor } from '#src/community/sync/history/scope-cursor-store.ts';
import { updateScopeCursor } from '#src/community/sync/history/update-scope-cursor.ts';
import { channelStreamsSignature } from '#src/community/sync/history/channel-sources.ts';
import type { ChannelRow } from '#src/community/sync/send/channel-rows.ts';
import { queryChannelBefore, queryChannelRange } from '#src/community/sync/store/channel-queries.ts';
import { toChannelRumor, toUnsignedEvent } from '#src/community/sync/store/community-store.ts';
import { liveChannelRumors, subscribeChannelRumors } from '#src/community/sync/store/live-rows.ts';
import { adaptiveRangeRead, type RangeRead } from './adaptive-range-read.ts';
import { ABOVE_ALL, type ChannelFloor, floorOf, lowerFloor } from './channel-floor.ts';
import { type ChannelPager, isTopLevel } from './channel-pager.ts';
import { type ChannelSource, fetchChannelWraps } from './fetch-channel-wraps.ts';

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

const FAILED: RangeRead = { count: 0, complete: false, failed: true };

/** Resolves to the number of additional visible messages. */
export async function loadOlderRows(pager: ChannelPager, source: ChannelSource, signal: AbortSignal): Promise<number> {
  const before = countShown(pager);
  // Repeats, because a page may contain only replies in threads, messages with a future date, or expired ones.
  for (let reads = 0, limit = PAGE_ROWS; reads < MAX_OLDER_READS; reads++, limit *= 2) {
    const hasRead = await readOlder(pager, source, limit, signal);
    if (signal.aborted) return 0;
    const shown = countShown(pager) - before;
    if (shown > 0 || !hasRead || !pager.paging().hasMore) return shown;
  }
  return 0;
}

/** Loads the messages that follow an old part of the channel. Resolves to the number of additional visible messages. */
export async function loadNewerRows(pager: ChannelPager, source: ChannelSource, signal: AbortSignal): Promise<number> {
  const before = countShown(pager);
  for (let pass = 0; pass < NEWER_PASSES; pass++) {
    const mayGoOn = await readNewer(pager, source, signal);
    if (signal.aborted) return 0;
    if (!mayGoOn || countShown(pager) > before) break;
  }
  return countShown(pager) - before;
}

/** Shows an old part of the channel, starting with the messages before this one. */
export async function showAround(pager: ChannelPager, message: ChannelRow, signal: AbortSignal): Promise<void> {
  const { channelIdHex, communityIdHex } = pager.loaded;
  const around = { until: message.createdAt, skip: new Set<string>(), limit: CONTEXT_ROWS, signal };
  const before = await queryChannelBefore(communityIdHex, channelIdHex, around).catch(() => undefined);
  if (signal.aborted) return;
  const rows = [message, ...(before?.events ?? [])];
  pager.loaded.add(rows);
  pager.window = { bottom: floorOf(rows) ?? ABOVE_ALL, top: message.createdAt, hasMore: true };
  pager.publish();
}

/** Resolves to whether anything was loaded. */
async function readOlder(
  pager: ChannelPager,
  source: ChannelSource,
  limit: number,
  signal: AbortSignal,
): Promise<boolean> {
  const stored = await readBelow(pager, limit, signal);
  if (stored.full || signal.aborted) return true;
  const fetched = await fetchOlder(pager, source, signal);
  if (signal.aborted || !fetched) return stored.count > 0;
  const rest = fetched.count > 0 ? await readBelow(pager, limit, signal) : stored;
  if (!signal.aborted && !rest.full && fetched.isBottom) endHistory(pager);
  return stored.count + fetched.count > 0;
}

async function readBelow(
  pager: ChannelPager,
  limit: number,
  signal: AbortSignal,
): Promise<{ readonly count: number; readonly full: boolean }> {
  const { channelIdHex, communityIdHex } = pager.loaded;
  const { ids, until } = bottomOf(pager) ?? ABOVE_ALL;
  const below = { until, skip: ids, limit, signal };
  // Messages that are being stored may be missing in the result. The newest rows leave them out, as they are below the
  // present floor.
  const arrived = liveChannelRumors(channelIdHex);
  const stop = subscribeChannelRumors(channelIdHex, (rows) => arrived.push(...rows));
  const { events, full } = await queryChannelBefore(communityIdHex, channelIdHex, below).finally(stop);
  if (signal.aborted) return { count: 0, full: false };
  const bottom = lowerFloor(bottomOf(pager), floorOf(events));
  const covered = arrived.filter(({ createdAt }) => bottom && createdAt >= bottom.until);
  pager.loaded.add([...events, ...covered.map((row) => toChannelRumor(toUnsignedEvent(row), channelIdHex))]);
  if (!pager.window) pager.loaded.floor = bottom;
  else if (bottom) pager.window = { ...pager.window, bottom };
  pager.publish();
  return { count: events.length, full };
}

/** Resolves to `undefined` if no relay could be queried. */
async function fetchOlder(
  pager: ChannelPager,
  source: ChannelSource,
  signal: AbortSignal,
): Promise<{ readonly count: number; readonly isBottom: boolean } | undefined> {
  const { channelIdHex } = pager.loaded;
  const streams = channelStreamsSignature(source.channel);
  const cursor = await loadScopeCursor(channelIdHex);
  const bottomSecs = bottomOf(pager)?.until ?? Infinity;
  // The store is complete down to the cursor. That doesn't help if the visible old part is below it.
  const fromCursor =
    cursor && cursor.newest > 0 && cursor.streams === streams && (!pager.window || cursor.oldest <= bottomSecs);
  if (fromCursor && cursor.exhausted) return { count: 0, isBottom: true };
  // The newest messages can have old dates, and don't show how far down the device has read.
  // Seconds that have been fetched are complete. Fetched again, void wraps would count as news each time.
  const belowFetched = pager.fetchedTo - 1;
  const start = pager.window ? Math.min(bottomSecs, belowFetched) : belowFetched;
  const until = fromCursor ? cursor.oldest - 1 : start;
  const range = { maxPages: OLDER_PAGES, want: OLDER_WANTED, signal, ...(until < Infinity && { until }) };
  const pages = await fetchChannelWraps(source, range);
  if (signal.aborted || pages.failed) return undefined;
  const { count, coveredDownTo, isStored, lostRelays, reachedBottom } = pages;
  // An unreachable relay may have more.
  const isBottom = reachedBottom && lostRelays.length === 0;
  if (!fromCursor) pager.fetchedTo = coveredDownTo ?? pager.fetchedTo;
  else if (isStored) {
    await updateScopeCursor(channelIdHex, { streams, oldest: coveredDownTo, ...(isBottom && { exhausted: true }) });
  }
  return { count, isBottom };
}

/** Resolves to whether another pass may load more. */
async function readNewer(pager: ChannelPager, source: ChannelSource, signal: AbortSignal): Promise<boolean> {
  if (!pager.window) return false;
  const { top } = pager.window;
  const ceiling = pager.loaded.floor?.until ?? nowSeconds() + AHEAD_SECS;
  const { coveredTo, failed } = await adaptiveRangeRead({
    from: top + 1,
    ceiling,
    want: NEWER_WANTED,
    spanSecs: NEWER_SPAN_SECS,
    maxReads: NEWER_READS,
    signal,
    read: (since, until) => readRange(pager, source, since, until, signal),
  });
  if (signal.aborted) return false;
  if (coveredTo >= ceiling) {
    // The old part is now connected to the latest messages without a gap.
    pager.loaded.floor = pager.window.bottom;
    pager.loaded.hasMore = pager.window.hasMore;
    pager.closeWindow();
  } else {
    pager.window = { ...pager.window, top: coveredTo };
  }
  pager.publish();
  return pager.window !== undefined && !failed && coveredTo > top;
}

async function readRange(
  pager: ChannelPager,
  source: ChannelSource,
  since: number,
  until: number,
  signal: AbortSignal,
): Promise<RangeRead> {
  const { channelIdHex, communityIdHex } = pager.loaded;
  const cursor = await loadScopeCursor(channelIdHex);
  const isRead = cursor !== undefined && until <= cursor.newest && (cursor.exhausted || since >= cursor.oldest);
  const pages = isRead
    ? { failed: false, reachedBottom: true }
    : await fetchChannelWraps(source, { since, until, maxPages: RANGE_PAGES, signal });
  if (signal.aborted || pages.failed) return FAILED;
  const range = { since, until, limit: PAGE_ROWS, signal };
  const { complete, events } = await queryChannelRange(communityIdHex, channelIdHex, range);
  if (signal.aborted) return FAILED;
  pager.loaded.add(events);
  return { count: events.filter(isTopLevel).length, complete: complete && pages.reachedBottom };
}

const bottomOf = ({ loaded, window }: ChannelPager): ChannelFloor | undefined => window?.bottom ?? loaded.floor;

function endHistory(pager: ChannelPager): void {
  if (pager.window) pager.window = { ...pager.window, hasMore: false };
  else pager.loaded.hasMore = false;
  pager.publish();
}

function countShown(pager: ChannelPager): number {
  const { from = -Infinity, to = Infinity } = pager.paging().span ?? {};
  const endMs = nowMs() + FUTURE_SKEW_MS;
  const isShown = (row: ChannelRow) =>
    isTopLevel(row) && row.createdAt >= from && row.createdAt <= to && row.ms <= endMs;
  return (pager.loaded.rows ?? []).filter(isShown).length;
}
