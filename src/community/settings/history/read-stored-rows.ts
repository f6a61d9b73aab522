import { nowSeconds } from '#src/core/clock.ts';
import type { NostrFilter } from '#src/core/contracts/events.ts';
import type { ChannelId, CommunityId } from '#src/core/contracts/ids.ts';
import { giveWay } from '#src/core/relay/in-slices.ts';
import { FUTURE_SKEW_MS } from '#src/community/sync/rows/scheduled-ahead.ts';
import type { ChannelRumor } from '#src/community/sync/store/community-store.ts';
import { queryChannelEvents, toChannelRows } from '#src/community/sync/store/query-channel-rumors.ts';

/** A larger batch would block the page. */
const ROWS_AT_ONCE = 250;
const HIDDEN_MEANWHILE_MS = 100;

interface RowPage {
  readonly rows: readonly ChannelRumor[];
  /** All rows newer than this timestamp, in seconds, have been returned. */
  readonly readDownTo: number;
}

/**
 * Reads everything stored of a channel, newest first. Doesn't look up related events, which would take several times as
 * long.
 */
export async function* readStoredRows(
  communityIdHex: CommunityId,
  channelIdHex: ChannelId,
  since: number,
  signal: AbortSignal,
): AsyncGenerator<RowPage, void> {
  const seen = new Set<string>();
  const read = (filter: NostrFilter) => queryChannelEvents(communityIdHex, channelIdHex, [filter], { signal });
  let until = nowSeconds() + FUTURE_SKEW_MS / 1000;
  while (until >= since) {
    await nextFrame();
    const page = await read({ since, until, limit: ROWS_AT_ONCE });
    const oldest = page.length < ROWS_AT_ONCE ? -Infinity : page.at(-1)!.created_at;
    const events = oldest === until ? await read({ since: until, until }) : page;
    const fresh = events.filter(({ id }) => !seen.has(id));
    for (const { id } of fresh) seen.add(id);
    // The page may end in the middle of a second, so the next one starts with all of that second.
    until = oldest === until ? until - 1 : oldest;
    yield { rows: toChannelRows(fresh, channelIdHex), readDownTo: until };
  }
}

/** Two batches in one frame, plus garbage collection, would delay it. Hidden pages have no frames. */
const nextFrame = (): Promise<void> =>
  globalThis.document?.visibilityState === 'visible'
    ? new Promise((resolve) => {
        requestAnimationFrame(() => resolve());
        setTimeout(resolve, HIDDEN_MEANWHILE_MS);
      })
    : giveWay();
