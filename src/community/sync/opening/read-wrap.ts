// Opens the layers of a wrap. The caller verifies the signature in between, individually or in a batch.
import { eventIdMatches, signatureEngine } from '#src/core/relay/signature-engine.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { checkChannelBinding } from '#src/community/protocol/codec/channel-binding.ts';
import { openStreamWrap, type StreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { StreamError } from '#src/community/protocol/codec/stream-error.ts';
import { ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelStream, CommunityChannel, OpenedRumorRow, StreamKey } from '#src/community/protocol/types.ts';
import { checkWriterEpochTag } from './check-writer-epoch-tag.ts';
import type { Refusal, Verdict } from './opened-wraps.ts';

export type ReadableChannel = Pick<CommunityChannel, 'idHex' | 'streams'>;

/** The source of the wraps: a channel, or other streams. */
export type WrapSource = ReadableChannel | { readonly planeKeys: readonly StreamKey[] };

/** A wrap without its outer layer. Only use its content after verifying the seal's signature. */
export interface PendingWrap {
  readonly seal: NostrEvent;
  /**
   * Throws if the content is malformed or belongs elsewhere, because anyone with the stream's key could have written
   * it.
   */
  readonly finish: () => Verdict;
}

export const REFUSED: Refusal = { reason: 'refused' };

export const isPending = (result: Verdict | PendingWrap | undefined): result is PendingWrap =>
  result !== undefined && 'finish' in result;

/** `undefined` if only this copy of the wrap is invalid, so that others may be valid. */
export function takeOuterLayer(wrap: StreamWrap, source: WrapSource): PendingWrap | Refusal | undefined {
  // A wrong id says nothing about the wrap to which the id belongs.
  if (!eventIdMatches(wrap)) return undefined;
  const isOwn = ({ pk }: StreamKey) => pk === wrap.pubkey;
  const candidates =
    'planeKeys' in source
      ? source.planeKeys.filter(isOwn).map((key) => () => openStreamWrap(wrap, key))
      : source.streams
          .filter(({ group }) => isOwn(group))
          .map((stream) => () => openMessage(wrap, stream, source.idHex));
  let isFinal = true;
  for (const open of candidates) {
    try {
      return open();
    } catch (error) {
      // The id doesn't cover the wrap's signature, so another copy may have a valid one.
      if (error instanceof StreamError && error.code === 'bad-wrap-signature') isFinal = false;
    }
  }
  if (!isFinal) return undefined;
  return candidates.length > 0 ? REFUSED : { reason: 'unmatched' };
}

function openMessage(wrap: StreamWrap, stream: ChannelStream, channelId: ChannelId): PendingWrap {
  const { seal, finish } = openStreamWrap(wrap, stream.group);
  if (seal.kind !== ENCRYPTED_SEAL_KIND) throw new StreamError('bad-seal-kind', 'chat seal must be encrypted');
  return { seal, finish: () => judgeMessage(finish(), stream, channelId) };
}

function judgeMessage(row: OpenedRumorRow, { epoch, writer, retiredAt }: ChannelStream, channelId: ChannelId): Verdict {
  checkChannelBinding(row, channelId, epoch);
  checkWriterEpochTag(row.tags, writer?.epoch);
  const message = { ...row, channelIdHex: channelId, epoch };
  // Otherwise, people who were locked out could keep writing under the old key.
  const isLate = retiredAt !== undefined && row.createdAt > retiredAt;
  return isLate ? { reason: 'retired', retiredAt, row: message } : message;
}

export function takeInnerLayer({ finish }: PendingWrap): Verdict {
  try {
    return finish();
  } catch {
    return REFUSED;
  }
}

/** Opens both layers and verifies the signature. */
export function readWrap(wrap: StreamWrap, source: WrapSource): Verdict | undefined {
  const result = takeOuterLayer(wrap, source);
  if (!isPending(result)) return result;
  const { seal } = result;
  return eventIdMatches(seal) && signatureEngine().verify(seal) ? takeInnerLayer(result) : REFUSED;
}
