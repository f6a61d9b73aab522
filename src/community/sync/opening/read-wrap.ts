// From a wrap to the message in it. The signature in between is the caller's to check, alone or with many others.
import { eventIdMatches, signatureEngine } from '#src/core/relay/signature-engine.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { type OpenedWrap, openStreamWrap, type StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { StreamError } from '#src/community/protocol/codec/stream-error.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, CommunityChannel } from '#src/community/protocol/types.ts';
import { checkWriterEpochTag } from './check-writer-epoch-tag.ts';
import type { Refusal, Verdict } from './opened-wraps.ts';

export type ReadableChannel = Pick<CommunityChannel, 'idHex' | 'streams'>;

/** A wrap without its outer layer. Its message counts once the seal's signature is known to be good. */
export interface PendingMessage extends OpenedWrap {
  readonly wrapId: string;
  readonly stream: ChannelStream;
}

export const REFUSED: Refusal = { reason: 'refused' };

export const isPending = (result: Verdict | PendingMessage | undefined): result is PendingMessage =>
  result !== undefined && 'finish' in result;

/** Nothing when this copy of the wrap says nothing about the others. */
export function takeOuterLayer(wrap: StreamWrap, { streams }: ReadableChannel): PendingMessage | Refusal | undefined {
  // A false id says nothing about the wrap that the id belongs to.
  if (!eventIdMatches(wrap)) return undefined;
  const candidates = streams.filter(({ group }) => group.pk === wrap.pubkey);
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
  if (!isFinal) return undefined;
  return candidates.length > 0 ? REFUSED : { reason: 'unmatched' };
}

export function readMessage({ stream, finish }: PendingMessage, { idHex }: ReadableChannel): Verdict {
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

/** All at once, with the signature. */
export function readWrap(wrap: StreamWrap, channel: ReadableChannel): Verdict | undefined {
  const result = takeOuterLayer(wrap, channel);
  if (!isPending(result)) return result;
  const { seal } = result;
  return eventIdMatches(seal) && signatureEngine().verify(seal) ? readMessage(result, channel) : REFUSED;
}
