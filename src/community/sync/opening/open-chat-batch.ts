import type { NostrEvent } from '#src/core/contracts/events.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { verifyEvents } from '#src/core/relay/verify-events.ts';
import type { StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { OpenedRumorRow } from '#src/community/protocol/types.ts';
import { MIN_FOR_WORKERS, openInWorkers } from './open-in-workers.ts';
import { isRefusal, recallOpenedWrap, rememberOpenedWrap, type Verdict } from './opened-wraps.ts';
import {
  isPending,
  type PendingMessage,
  type ReadableChannel,
  readMessage,
  REFUSED,
  takeOuterLayer,
} from './read-wrap.ts';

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
  const verdicts = await (unknown.length < MIN_FOR_WORKERS ? openHere : openInWorkers)(unknown, channel, signal);
  for (const [index, verdict] of verdicts.entries()) {
    const wrapId = unknown[index]?.id;
    if (wrapId && verdict && (remember || isRefusal(verdict))) rememberOpenedWrap(wrapId, channel.idHex, verdict);
  }
  let next = 0;
  const rows = known.map((verdict) => verdict ?? verdicts[next++]);
  perfSample('crypto.openChatBatch', performance.now() - startMs, distinct.length, 'wraps');
  return rows.filter((row): row is OpenedRumorRow => row !== undefined && !isRefusal(row));
}

/** Signatures are checked together, between the two layers. */
async function openHere(
  wraps: readonly StreamWrap[],
  channel: ReadableChannel,
  signal?: AbortSignal,
): Promise<(Verdict | undefined)[]> {
  const unwrapped = await mapInSlices(wraps, (wrap) => (signal?.aborted ? undefined : takeOuterLayer(wrap, channel)));
  const isValid = signal?.aborted ? new Map<NostrEvent, boolean>() : await verifySeals(unwrapped.filter(isPending));
  return mapInSlices(unwrapped, (result) => {
    if (!isPending(result)) return result;
    if (signal?.aborted) return undefined;
    return isValid.get(result.seal) ? readMessage(result, channel) : REFUSED;
  });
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

async function verifySeals(pending: readonly PendingMessage[]): Promise<Map<NostrEvent, boolean>> {
  const seals = pending.map(({ seal }) => seal);
  const verdicts = seals.length > 0 ? await verifyEvents(seals) : [];
  return new Map(seals.map((seal, index) => [seal, verdicts[index] === true]));
}
