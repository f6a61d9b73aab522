import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { openTogether } from './open-together.ts';
import { isRefusal, recallOpenedWrap, rememberOpenedWrap } from './opened-wraps.ts';
import type { ReadableChannel } from './read-wrap.ts';

interface OpenOptions {
  /** Set to `false` for rows that won't be needed again soon. */
  readonly remember?: boolean;
  readonly signal?: AbortSignal;
}

/**
 * Opens the valid messages of a channel among these wraps, in order. Leaves out wraps that aren't messages of the
 * channel and, after an abort, those that weren't processed.
 */
export async function openChatBatch(
  wraps: readonly StreamWrap[],
  channel: ReadableChannel,
  { remember = true, signal }: OpenOptions = {},
): Promise<OpenedRumorRow[]> {
  const distinct = distinctWraps(wraps);
  const startMs = performance.now();
  const known = distinct.map(({ id, pubkey }) => {
    const candidates = channel.streams.filter(({ group }) => group.pk === pubkey);
    return recallOpenedWrap(id, channel.idHex, candidates);
  });
  const unknown = distinct.filter((_, index) => known[index] === undefined);
  const verdicts = await openTogether(unknown, channel, signal);
  for (const [index, verdict] of verdicts.entries()) {
    const wrapId = unknown[index]?.id;
    if (wrapId && verdict && (remember || isRefusal(verdict))) rememberOpenedWrap(wrapId, channel.idHex, verdict);
  }
  let next = 0;
  const rows = known.map((verdict) => verdict ?? verdicts[next++]);
  perfSample('crypto.openChatBatch', performance.now() - startMs, distinct.length, 'wraps');
  return rows.filter((row): row is OpenedRumorRow => row !== undefined && !isRefusal(row));
}

/** If several wraps have the same id, only the one whose content matches the id can be genuine. */
function distinctWraps(wraps: readonly StreamWrap[]): StreamWrap[] {
  const byId = new Map<string, StreamWrap>();
  for (const wrap of wraps) {
    const known = byId.get(wrap.id);
    if (!known || (!eventIdMatches(known) && eventIdMatches(wrap))) byId.set(wrap.id, wrap);
  }
  return [...byId.values()];
}
