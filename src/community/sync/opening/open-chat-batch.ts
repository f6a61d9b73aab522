import type { NostrEvent } from '#src/core/contracts/events.ts';
import { perfSample } from '#src/core/debug/performance-timeline.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { eventIdMatches } from '#src/core/relay/signature-engine.ts';
import { verifyEvents } from '#src/core/relay/verify-events.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { type OpenedWrap, openStreamWrap, type StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { StreamError } from '#src/community/protocol/codec/stream-error.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, CommunityChannel, OpenedRumorRow } from '#src/community/protocol/types.ts';
import { checkWriterEpochTag } from './check-writer-epoch-tag.ts';
import { isRefusal, recallOpenedWrap, type Refusal, rememberOpenedWrap } from './opened-wraps.ts';

type ReadableChannel = Pick<CommunityChannel, 'idHex' | 'streams'>;

interface OpenOptions {
  /** False for rows that nobody is about to look at again. */
  readonly remember?: boolean;
  readonly signal?: AbortSignal;
}

/** A wrap without its outer layer. Its message counts once the seal's signature is known to be good. */
interface PendingMessage extends OpenedWrap {
  readonly wrapId: string;
  readonly stream: ChannelStream;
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
  let startMs = performance.now();
  const unwrapped = await mapInSlices(distinct, (wrap) => (signal?.aborted ? undefined : unwrap(wrap, channel)));
  let durationMs = performance.now() - startMs;

  const pending = unwrapped.filter((result) => result !== undefined).filter(isPending);
  const isValid = signal?.aborted ? new Map<NostrEvent, boolean>() : await verifySeals(pending);

  startMs = performance.now();
  const rows = await mapInSlices(unwrapped, (result) => {
    if (!result || !isPending(result)) return result;
    if (signal?.aborted) return undefined;
    const verdict = isValid.get(result.seal) ? readMessage(result, channel) : REFUSED;
    if (remember || isRefusal(verdict)) rememberOpenedWrap(result.wrapId, channel.idHex, verdict);
    return isRefusal(verdict) ? undefined : verdict;
  });
  durationMs += performance.now() - startMs;
  perfSample('crypto.openChatBatch', durationMs, distinct.length, 'wraps');
  return rows.filter((row) => row !== undefined);
}

const REFUSED: Refusal = { reason: 'refused' };

const isPending = (result: OpenedRumorRow | PendingMessage): result is PendingMessage => 'finish' in result;

/** Of several wraps with one id only the one that the id was made from can be genuine. */
function distinctWraps(wraps: readonly StreamWrap[]): StreamWrap[] {
  const byId = new Map<string, StreamWrap>();
  for (const wrap of wraps) {
    const known = byId.get(wrap.id);
    if (!known || (!eventIdMatches(known) && eventIdMatches(wrap))) byId.set(wrap.id, wrap);
  }
  return [...byId.values()];
}

/** The message when it is known from before, the pending one when there is a seal to check, else nothing. */
function unwrap(wrap: StreamWrap, { idHex, streams }: ReadableChannel): OpenedRumorRow | PendingMessage | undefined {
  const candidates = streams.filter(({ group }) => group.pk === wrap.pubkey);
  const known = recallOpenedWrap(wrap.id, idHex, candidates);
  if (known) return isRefusal(known) ? undefined : known;
  // A false id says nothing about the wrap that the id belongs to.
  if (!eventIdMatches(wrap)) return undefined;

  let isFinal = true;
  for (const stream of candidates) {
    try {
      const { seal, finish } = openStreamWrap(wrap, stream.group);
      if (seal.kind !== ENCRYPTED_SEAL_KIND) throw new StreamError('bad-seal-kind', 'chat seal must be encrypted');
      return { wrapId: wrap.id, stream, seal, finish };
    } catch (error) {
      // The id doesn't cover the wrap's signature, so another copy of the wrap may have a good one.
      if (error instanceof StreamError && error.code === 'bad-wrap-signature') isFinal = false;
    }
  }
  if (isFinal) rememberOpenedWrap(wrap.id, idHex, candidates.length > 0 ? REFUSED : { reason: 'unmatched' });
  return undefined;
}

async function verifySeals(pending: readonly PendingMessage[]): Promise<Map<NostrEvent, boolean>> {
  const seals = pending.map(({ seal }) => seal);
  const verdicts = seals.length > 0 ? await verifyEvents(seals) : [];
  return new Map(seals.map((seal, index) => [seal, verdicts[index] === true]));
}

function readMessage({ stream, finish }: PendingMessage, { idHex }: ReadableChannel): OpenedRumorRow | Refusal {
  const { epoch, writer, retiredAt } = stream;
  try {
    const row = finish();
    checkChannelBinding(row, idHex, epoch);
    checkWriterEpochTag(row.tags, writer?.epoch);
    // Who was removed with the old key could otherwise go on writing under it.
    if (retiredAt !== undefined && row.createdAt > retiredAt) return { reason: 'retired', retiredAt };
    return { ...row, channelIdHex: idHex, epoch };
  } catch {
    return REFUSED; // A malformed or misplaced message: whoever has the channel's key can write one.
  }
}
