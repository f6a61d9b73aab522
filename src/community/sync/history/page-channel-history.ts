import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { lendStreamAuthKeys, showStreams } from '#src/core/relay/stream-auth.ts';
import type { ChannelStream } from '#src/community/protocol/types.ts';
import { livingStreams } from '../channels/living-streams.ts';
import { RelayReaders } from './relay-readers.ts';
import type { HistoryChannel, HistoryPool } from './types.ts';

/** Times are those of wraps, in unix seconds. */
export interface HistoryOptions {
  readonly maxPages?: number;
  /** How many wraps each relay is asked for at a time. */
  readonly pageWraps?: number;
  /** Both included. */
  readonly until?: number;
  readonly since?: number;
  /** Leaves out streams that get no more messages. */
  readonly freezeRetired?: boolean;
  /** Nobody looks at the channel: the logins of others go first. */
  readonly inBackground?: boolean;
  /** Whether to go on to the page with this number. The first one, 0, always comes. */
  readonly more?: (page: number) => boolean;
  /** Gets the wraps as they come; without it the result has them. A wrap can come once from each relay. */
  readonly onPage?: (wraps: readonly NostrEvent[]) => unknown;
  /** Between pages: all from the start down to `coveredDownTo` has been handed on. */
  readonly onProgress?: (coveredDownTo: number) => unknown;
  /** That there is nothing is an answer too. Without this it counts as a failure. */
  readonly emptyOk?: boolean;
}

export interface HistoryPages {
  readonly oldest?: number;
  readonly newest?: number;
  /** From the start down to here, nothing is missing of what the relays hold that have answered. */
  readonly coveredDownTo?: number;
  /** Empty when the pages were handed on. */
  readonly events: readonly NostrEvent[];
  readonly count: number;
  readonly pages: number;
  /** No relay that has answered has anything older. */
  readonly reachedBottom: boolean;
  /** The same, and there was something at all. */
  readonly exhausted: boolean;
  /** No relay has answered to the end, or there was nothing. */
  readonly failed: boolean;
  /** Relays that have not answered to the end. The others have been read without them. */
  readonly lostRelays: readonly RelayUrl[];
}

const DEFAULT_MAX_PAGES = 20;

/** Reads the wraps of a channel, newest first, from several relays at once. A relay that fails doesn't hold up the others. */
export async function pageChannelHistory(
  pool: HistoryPool,
  relays: readonly RelayUrl[],
  channel: HistoryChannel,
  signal: AbortSignal,
  options: HistoryOptions = {},
): Promise<HistoryPages> {
  const { maxPages = DEFAULT_MAX_PAGES, more = () => true, onPage, onProgress, emptyOk = false } = options;
  const { freezeRetired = false, inBackground = false } = options;
  const streams = freezeRetired ? livingStreams(channel) : channel.streams;
  const returnKeys = borrowStreamKeys(streams, relays, !inBackground);
  const readers = new RelayReaders({ ...options, pool, relays, streams, signal });
  const events: NostrEvent[] = [];
  let count = 0;
  let [oldest, newest]: (number | undefined)[] = [];
  const handOn = async (wraps: readonly NostrEvent[]) => {
    if (wraps.length === 0) return;
    count += wraps.length;
    for (const { created_at } of wraps) {
      oldest = Math.min(oldest ?? created_at, created_at);
      newest = Math.max(newest ?? created_at, created_at);
    }
    if (onPage) await onPage(wraps);
    else events.push(...wraps);
  };

  let pages = 0;
  try {
    while (pages < maxPages && readers.areReading && !signal.aborted && (pages === 0 || more(pages))) {
      pages++;
      const { wraps, rest } = await readers.readPage();
      await handOn(wraps);
      await handOn(await rest);
      const covered = readers.coveredDownTo(oldest);
      if (onProgress && covered !== undefined && readers.areReading && !signal.aborted) await onProgress(covered);
    }
  } finally {
    returnKeys();
  }

  const answered = !signal.aborted && readers.lost.length < relays.length;
  const reachedBottom = answered && !readers.areReading;
  return {
    oldest,
    newest,
    coveredDownTo: answered ? readers.coveredDownTo(oldest) : undefined,
    events,
    count,
    pages,
    reachedBottom,
    exhausted: reachedBottom && count > 0,
    failed: !answered || (reachedBottom && count === 0 && !emptyOk),
    lostRelays: readers.lost,
  };
}

/** Relays show a stream to those who have logged in with its key. Those of retired streams do so only while they are read. */
function borrowStreamKeys(streams: readonly ChannelStream[], relays: readonly RelayUrl[], areShown: boolean): Release {
  const keys = streams.map(({ group }) => group);
  const hide = areShown ? showStreams(keys.map(({ pk }) => pk)) : undefined;
  const giveBack = lendStreamAuthKeys(keys, relays);
  return () => {
    hide?.();
    giveBack();
  };
}
