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
  /** The number of wraps requested from each relay at a time. */
  readonly pageWraps?: number;
  /** Both inclusive. */
  readonly until?: number;
  readonly since?: number;
  /** Leaves out streams that receive no more messages. */
  readonly freezeRetired?: boolean;
  /** Whether no screen shows the channel. Authentications for others then go first. */
  readonly inBackground?: boolean;
  /** Whether to load the page with this number. Page 0 is always loaded. */
  readonly more?: (page: number) => boolean;
  /**
   * Receives the wraps as they arrive; without it, they are in the result. The same wrap can arrive from several
   * relays.
   */
  readonly onPage?: (wraps: readonly NostrEvent[]) => unknown;
  /** Called between pages: everything from the start down to `coveredDownTo` has been passed on. */
  readonly onProgress?: (coveredDownTo: number) => unknown;
  /** Called with streams of which a relay may have hidden something, because it hasn't accepted their logins. */
  readonly onHidden?: (pubkeys: readonly string[]) => void;
  /** Whether an empty result is valid. Otherwise, it counts as a failure. */
  readonly emptyOk?: boolean;
}

export interface HistoryPages {
  readonly oldest?: number;
  readonly newest?: number;
  /** From the start down to this second, nothing is missing that the answering relays have. */
  readonly coveredDownTo?: number;
  /** Empty if the pages were passed to `onPage`. */
  readonly events: readonly NostrEvent[];
  readonly count: number;
  readonly pages: number;
  /** Whether no answering relay has anything older. */
  readonly reachedBottom: boolean;
  /** Like `reachedBottom`, but only if there was anything at all. */
  readonly exhausted: boolean;
  /** Whether no relay was read successfully, or there was nothing. */
  readonly failed: boolean;
  /** The relays that failed. The others were read without them. */
  readonly lostRelays: readonly RelayUrl[];
  /** Whether these may only be hiding the whole channel: they refuse its logins, and have sent nothing. */
  readonly areHiding: boolean;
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
    areHiding: readers.lost.length > 0 && readers.areHiding && count === 0,
  };
}

/**
 * Relays show a stream to clients that have authenticated with its key. With keys of retired streams, the pool only
 * does so while they are being read.
 */
function borrowStreamKeys(streams: readonly ChannelStream[], relays: readonly RelayUrl[], areShown: boolean): Release {
  const keys = streams.map(({ group }) => group);
  const hide = areShown ? showStreams(keys.map(({ pk }) => pk)) : undefined;
  const giveBack = lendStreamAuthKeys(keys, relays);
  return () => {
    hide?.();
    giveBack();
  };
}
