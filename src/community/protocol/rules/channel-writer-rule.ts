import type { ChannelId } from '#src/core/contracts/ids.ts';
import { isJoined, isOutAt, wasKickedAcross } from '../guestbook/guestbook-history.ts';
import type { GuestbookHistory } from '../guestbook/types.ts';
import { holdsSendInChannel, managesWriters } from '../roster/may-send-in-channel.ts';
import type { ControlState, PlainRumor } from '../types.ts';
import { hasActiveWriter, isOpenAt, needsWriterKey, writerSpans } from '../writers/writer-log.ts';
import { isAllowedByWriterLog, writerEpochOf } from '../writers/writer-tags.ts';

/** Grace period for writers who don't know yet that a writer epoch has begun or ended. */
const GRACE_MS = 600_000;

type WrittenMessage = Pick<PlainRumor, 'author' | 'kind' | 'ms' | 'tags'>;

/**
 * Determines which messages count in a channel with restricted writing. `undefined` for channels without a writer log.
 */
export function channelWriterRule(
  state: ControlState | undefined,
  channelId: ChannelId | undefined,
  communityId: Uint8Array | undefined,
  history: GuestbookHistory | undefined,
): { readonly stands: (message: WrittenMessage) => boolean } | undefined {
  const log = channelId && state?.writers?.get(channelId);
  if (!state || !channelId || !communityId || !log) return undefined;
  const spans = writerSpans(log);

  const standsByLog = (message: WrittenMessage): boolean => {
    const { author, kind, ms, tags } = message;
    if (isOpenAt(log, ms)) return true;
    const epoch = writerEpochOf(tags);
    if (epoch === undefined) return !needsWriterKey(kind);
    if (!isAllowedByWriterLog(log, communityId, message)) return false;
    const startMs = spans.find((span) => span.epoch === epoch)?.from ?? 0;
    return !history || !(wasKickedAcross(history, author, startMs, ms) || isOutAt(history, author, ms));
  };

  /**
   * The grace period of a message without a writer epoch follows the start of any epoch; otherwise it follows the end
   * of its own.
   */
  const isInGrace = ({ ms, tags }: WrittenMessage): boolean => {
    const epoch = writerEpochOf(tags);
    const changesMs = spans.map((span) => {
      if (epoch === undefined) return span.from;
      return span.epoch === epoch ? span.to : undefined;
    });
    return changesMs.some((changeMs) => changeMs !== undefined && ms >= changeMs && ms <= changeMs + GRACE_MS);
  };

  const standsByRight = (message: WrittenMessage): boolean => {
    const { author, ms } = message;
    if (author === state.ownerHex) return true;
    const mayWrite =
      managesWriters(state, author) ||
      (hasActiveWriter(log) && isInGrace(message) && holdsSendInChannel(state, channelId, author));
    return mayWrite && (!history || (isJoined(history, author) && !isOutAt(history, author, ms)));
  };

  return {
    stands(message) {
      if (state.banned.has(message.author) && message.author !== state.ownerHex) return false;
      return standsByLog(message) || standsByRight(message);
    },
  };
}
