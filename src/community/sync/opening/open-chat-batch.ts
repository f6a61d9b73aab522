import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { openTogether } from './open-together.ts';
import { isRefusal, recallOpenedWrap, rememberOpenedWrap } from './opened-wraps.ts';
import type { ReadableChannel } from './read-wrap.ts';

interface OpenOptions {
  /** False for rows that nobody is about to look at again. */
  readonly remember?: boolean;
  readonly signal?: AbortSignal;
}

/**
 * The genuine messages of a channel among these wraps, in their order. What is no message of the channel is left out;
 * after an abort, so is what was not reached.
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

/** Of several wraps with one id only the one that the id was made from can be genuine. */
function distinctWraps(wraps: readonly StreamWrap[]): StreamWrap[] {
  const byId = new Map<string, StreamWrap>();
  for (const wrap of wraps) {
    const known = byId.get(wrap.id);
    if (!known || (!eventIdMatches(known) && eventIdMatches(wrap))) byId.set(wrap.id, wrap);
  }
  return [...byId.values()];
}
